#pragma once

#include "app/core/session/remote_session.h"
#include "app/core/testing/fake_library.h"
#include "app/core/testing/result.h"

namespace quillomar::app::testing {

/// A visible session, and a library whose answers the test defines.
struct ShownSession {
    ShownSession() {
        set_language(Language::English);
        session.set_shown(true);
    }

    /// Delivers a video frame of this size, which shows `part` of the remote desktop.
    void receive_frame(QSize size, std::optional<bridge::RemoteDisplayRectDto> part = {}) {
        library.answer<call::session_receive_video_frame>(
            {.frame = bridge::VideoFrame{.width = size.width(),
                                         .height = size.height(),
                                         .display_path = bridge::DisplayPathDto::Texture,
                                         .display_rect = part}});
        if (!wait_until([&] { return session.frame_size() == size; }))
            qFatal("The video frame wasn't accepted");
    }
    /// Returns the input events that the session has sent so far.
    std::vector<bridge::InputEvent> sent_input() const {
        std::vector<bridge::InputEvent> events;
        for (const auto& [number, event] : library.calls<call::session_send_input_event>())
            events.push_back(event);
        return events;
    }

    FakeLibrary library;
    Navigator navigator;
    TransmitResolutionStore transmit_resolution;
    RemoteSession session{
        library, navigator, transmit_resolution, {.session = 7, .label = "Studio", .target = ""}, [] {
            return QPromise<bool>().future();
        }};
};

}  // namespace quillomar::app::testing

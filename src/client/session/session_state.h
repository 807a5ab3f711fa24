#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <stop_token>

#include "base/guarded.h"
#include "client/audio/audio_playback.h"
#include "client/clipboard/clipboard_link.h"
#include "client/files/file_pull_queue.h"
#include "client/link/connection_path.h"
#include "client/session/inbound_state.h"
#include "client/session/input_window.h"
#include "client/video/video_state.h"

namespace quillomar::client {

/// Result of checking the host's version. Only accepted hosts receive input, and only their video is shown.
enum class HostVerdict : std::uint8_t { Pending = 0, Accepted = 1, Refused = 2 };

/// State that the threads of a session share: those that use Session, the command senders, and the I/O loop.
struct SessionState {
    SessionState(ConnectionPath taken, const OutboundArbiter& outbound)
        : path(taken),
          video(taken),
          clipboard(outbound, base::monotonic_now()),
          files(std::make_shared<FileTransfers>(outbound)) {}

    const ConnectionPath path;
    base::Guarded<SessionInboundState> inbound;
    base::Guarded<InputPendingWindow> input;
    base::Guarded<RetransmittedRequest> sent_resolution;
    VideoState video;
    AudioPlayback audio;
    ClipboardLink clipboard;
    const std::shared_ptr<FileTransfers> files;
    FilePullQueue pulls{files};

    std::atomic<HostVerdict> verdict = HostVerdict::Pending;

    /// Wakes the thread that waits for a video frame, because other events are returned together with it.
    void notify_updates() {
        has_updates = true;
        video.newest_frame.change([](const auto&) {});
    }
    std::atomic<bool> has_updates = false;

    void end(LinkLossReason reason) {
        inbound.change([&](SessionInboundState& state) {
            state.session_ended = true;
            if (!state.end_reason) state.end_reason = std::move(reason);
        });
        notify_updates();
    }

    std::atomic<std::uint16_t> close_code = protocol::ControlCloseBody::kNormal;
    std::stop_source closing;  ///< ends the I/O loop
};

}  // namespace quillomar::client

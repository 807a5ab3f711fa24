#pragma once

#include <memory>
#include <string_view>

#include "base/rate_limits.h"
#include "host/desktop/display_modes.h"
#include "host/link/session_link.h"
#include "host/video/video_options.h"

namespace quillomar::host {

/// Switches the host's displays to other modes when the controller asks for it, and tells it which ones there
/// are. They come back when the session's object goes.
class NativeResolution {
 public:
    NativeResolution(SessionLink& link, SessionVideo& video, VideoOptions& options,
                     std::shared_ptr<DisplayModeSwitch> modes);

    /// The controller's message, decrypted.
    void on_set_display_resolution(ByteView payload, Instant now);
    /// Carries out a request that had to wait. Called in each cycle of the stream loop.
    void housekeeping(Instant now);
    Instant due() const { return requests_.due(); }
    /// The controller has connected anew, and doesn't know what there is.
    void restart();

 private:
    using Request = protocol::SetDisplayResolutionBody;

    void apply(const Request& request, std::string_view source, Instant now);
    Outcome<std::string> send_supported_resolutions(std::uint8_t display_index, std::uint16_t request,
                                                    std::string_view label);

    SessionLink& link_;
    SessionVideo& video_;
    VideoOptions& options_;
    const std::shared_ptr<DisplayModeSwitch> modes_;
    SessionDisplayModes displays_{modes_};
    base::RequestCoalescer<Request> requests_{2s};
    Bytes done_;  ///< the last request that was carried out: when it comes again, its answer got lost
};

}  // namespace quillomar::host

#pragma once

#include <memory>
#include <string_view>

#include "base/rate_limits.h"
#include "host/desktop/display_modes.h"
#include "host/link/session_link.h"
#include "host/link/session_part.h"
#include "host/video/video_options.h"

namespace quillomar::host {

/// Changes the display mode of the host at the controller's request, and sends the available modes to the
/// controller. Restores the original modes when it is destroyed.
class NativeResolution : public SessionPart {
 public:
    NativeResolution(SessionLink& link, SessionVideo& video, VideoOptions& options,
                     std::shared_ptr<DisplayModeSwitch> modes);

    /// Handles a decrypted message from the controller.
    void on_set_display_resolution(ByteView payload, Instant now);

    /// Sends the available modes.
    void restart(Instant now) override;
    /// Carries out a delayed request, and sends the modes again each time the display's area was sent.
    StreamStep housekeeping(Instant now) override;
    Instant next_due() const override { return requests_.next_due(); }

 private:
    using Request = protocol::SetDisplayResolutionBody;

    void apply(const Request& request, std::string_view source, Instant now);
    void send_first_resolutions();
    Outcome<std::string> send_supported_resolutions(std::uint8_t display_index, std::uint16_t request,
                                                    std::string_view label);

    SessionLink& link_;
    SessionVideo& video_;
    VideoOptions& options_;
    const std::shared_ptr<DisplayModeSwitch> modes_;
    SessionDisplayModes displays_{modes_};
    base::RequestCoalescer<Request> requests_{2s};
    std::optional<Request> done_;  ///< last request; if it is repeated, only its answer is sent again
    unsigned area_reports_ = 0;  ///< how often the display's area had been sent when its modes were last sent
};

}  // namespace quillomar::host

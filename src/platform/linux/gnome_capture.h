#pragma once

#include "platform/linux/gnome_desktop.h"
#include "platform/linux/gnome_stream.h"

namespace quillomar::platform {

/// Captures a display of GNOME. GNOME ends each recording when a display changes and when the screen is
/// locked, so this class starts new ones. While the screen is locked, the frame shows a padlock.
class GnomeCapture : public ScreenCapture {
 public:
    /// Doesn't wait for GNOME. If the display is absent, next_frame() returns an error.
    GnomeCapture(std::shared_ptr<GnomeSessions> sessions, std::uint32_t display,
                 const Screens::Settings& settings)
        : sessions_(std::move(sessions)), display_(display), frame_rate_(settings.frame_rate) {}

    std::expected<std::optional<CapturedFrame>, CaptureError> next_frame(Instant deadline) override;
    void set_frame_rate(std::uint32_t) override {}  // GNOME can't change it while it records

 private:
    static constexpr Duration kFirstFrameTimeout = 500ms;
    /// A display is off for a moment while its mode changes, and PipeWire may be restarted. After this time,
    /// they count as disconnected.
    static constexpr Duration kMaxAbsence = 2s;

    /// Leaves `session_` empty while the screen is locked or the display is absent. Returns an error if the
    /// display doesn't return.
    Outcome<CaptureError> connect();
    std::expected<std::optional<GnomeStream::Picture>, CaptureError> next_picture(Instant deadline);
    std::expected<GnomeStream::Picture, CaptureError> padlock() const;
    std::optional<CapturedFrame> frame_of(GnomeStream::Picture picture);

    const std::shared_ptr<GnomeSessions> sessions_;
    const std::uint32_t display_;
    const std::uint32_t frame_rate_;
    std::shared_ptr<GnomeSession> session_;
    std::uint64_t last_picture_ = 0;  ///< number of the last picture in this session
    Instant next_attempt_{};          ///< time of the next attempt to get a frame, while there is none
    Duration first_frame_timeout_ = kFirstFrameTimeout;
    Instant absence_end_ = base::monotonic_now() + kMaxAbsence;  ///< until then, the display may be absent
    bool locked_ = false;
    std::shared_ptr<const Bytes> last_pixels_;  ///< nullptr if the display has changed since
};

}  // namespace quillomar::platform

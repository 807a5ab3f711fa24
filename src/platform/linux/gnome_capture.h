#pragma once

#include "platform/linux/gnome_desktop.h"
#include "platform/linux/gnome_stream.h"

namespace quillomar::platform {

/// Captures a display of GNOME. GNOME ends each recording when a display changes and when the screen is
/// locked, so this class starts new ones. While the screen is locked, the frame shows a padlock.
class GnomeCapture : public ScreenCapture {
 public:
    static std::expected<std::unique_ptr<ScreenCapture>, CaptureError> start(
        std::shared_ptr<SharedGnomeSession> session, std::uint32_t display,
        const Screens::Settings& settings);

    std::expected<std::optional<CapturedFrame>, CaptureError> next_frame(Instant deadline) override;
    void set_frame_rate(std::uint32_t) override {}  // GNOME can't change it while it records

 private:
    static constexpr Duration kFirstFrameTimeout = 500ms;

    GnomeCapture(std::shared_ptr<SharedGnomeSession> session, std::uint32_t display,
                 const Screens::Settings& settings)
        : session_(std::move(session)), display_(display), frame_rate_(settings.frame_rate) {}

    std::expected<std::unique_ptr<GnomeStream>, CaptureError> open_stream();
    /// Leaves `stream_` empty while the screen is locked or the display is absent. Returns an error if the
    /// display doesn't return.
    Outcome<CaptureError> connect();
    std::expected<GnomeStream::Picture, CaptureError> padlock() const;
    std::optional<CapturedFrame> frame_of(GnomeStream::Picture picture);

    const std::shared_ptr<SharedGnomeSession> session_;
    const std::uint32_t display_;
    const std::uint32_t frame_rate_;
    std::unique_ptr<GnomeStream> stream_;
    Instant next_attempt_{};  ///< time of the next attempt to connect, while there is no frame
    Duration first_frame_timeout_ = kFirstFrameTimeout;
    Instant absence_end_{};  ///< if the display is still absent then, the capture ends
    bool locked_ = false;
    std::shared_ptr<const Bytes> last_pixels_;  ///< nullptr if the display has changed since
};

}  // namespace quillomar::platform

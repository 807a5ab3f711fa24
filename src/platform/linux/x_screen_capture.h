#pragma once

#include <X11/extensions/Xdamage.h>
#include <X11/extensions/Xfixes.h>

#include <optional>
#include <span>
#include <vector>

#include "base/buffer_pool.h"
#include "base/result.h"
#include "platform/linux/x_pointer.h"
#include "platform/linux/x_screen_image.h"
#include "platform/screens.h"

namespace quillomar::platform {

/// Captures a display each time its content changes.
class XScreenCapture : public ScreenCapture {
 public:
    static std::expected<std::unique_ptr<ScreenCapture>, CaptureError> start(
        std::uint32_t display, const Screens::Settings& settings);

    std::expected<std::optional<CapturedFrame>, CaptureError> next_frame(Instant deadline) override;
    void set_frame_rate(std::uint32_t fps) override { interval_ = min_interval(fps); }

 private:
    XScreenCapture(XConnection connection, std::uint32_t display, const Screens::Settings& settings)
        : connection_(std::move(connection)),
          include_cursor_(settings.include_cursor),
          interval_(min_interval(settings.frame_rate)),
          display_{.number = display} {}
    /// Returns half of the frame interval. Programs that draw at this rate aren't perfectly regular, and a
    /// frame that is slightly early must not delay all later ones.
    static constexpr Duration min_interval(std::uint32_t fps) { return Duration(1s) / fps / 2; }

    /// Processes events from the server. Returns an error if the display or the server no longer exists.
    Outcome<CaptureError> process_events();
    /// Returns true if capture_frame() should check for changes. Always true if the pointer is captured,
    /// because the server doesn't report its movements.
    bool may_have_changed() const {
        return include_cursor_ || display_changed_ || damaged_ || everything_changed_ || !changes_.empty();
    }
    /// Returns a frame if anything has changed since the last one.
    std::optional<CapturedFrame> capture_frame();
    Outcome<CaptureError> find_display();
    void collect_damage();
    std::optional<DirtyRect> on_display(const XRectangle& area) const;
    void note_change(const XRectangle& area);
    void follow_pointer();
    std::shared_ptr<const Bytes> copy_screen();
    void draw_pointer(Bytes& bgra) const;
    DirtyRect whole() const { return {0, 0, screen_->width(), screen_->height()}; }

    XConnection connection_;
    const bool include_cursor_;
    Duration interval_;  ///< minimum time between two frames
    Instant next_{};
    int damage_events_ = 0;
    int display_events_ = 0;
    Damage damage_ = 0;
    XserverRegion region_ = 0;

    Display display_;
    std::optional<Instant> missed_since_;  ///< set while the display is off
    std::unique_ptr<XScreenImage> screen_;

    struct Copy {
        Bytes bgra;
        std::vector<DirtyRect> outdated;  ///< parts that differ from the last frame
    };
    base::Pool<Copy> copies_;
    std::shared_ptr<const Bytes> last_copy_;
    XCursorImage pointer_;  ///< pointer in the last frame

    bool display_changed_ = true;
    bool damaged_ = false;  ///< true if the server has recorded changes that weren't collected yet
    bool everything_changed_ = true;
    std::vector<DirtyRect> changes_;
};

}  // namespace quillomar::platform

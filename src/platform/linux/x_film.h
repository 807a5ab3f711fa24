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

/// Takes a picture of a display whenever there is something new to see.
class XFilm : public ScreenCapture {
 public:
    static std::expected<std::unique_ptr<ScreenCapture>, CaptureError> start(
        std::uint32_t display, const Screens::Settings& settings);

    std::expected<std::optional<CapturedFrame>, CaptureError> next_frame(Instant deadline) override;
    void set_frame_rate(std::uint32_t fps) override { interval_ = least_interval(fps); }

 private:
    XFilm(XConnection connection, std::uint32_t display, const Screens::Settings& settings)
        : connection_(std::move(connection)),
          include_cursor_(settings.include_cursor),
          interval_(least_interval(settings.frame_rate)),
          display_{.number = display} {}
    /// A display that changes at the same rate is never quite regular: a picture that comes a little early
    /// must not wait, nor all that follow.
    static constexpr Duration least_interval(std::uint32_t fps) { return Duration(1s) / fps / 2; }

    /// Takes in what the server tells; fails when there is nothing left to film.
    Outcome<CaptureError> follow();
    /// Whether it is time to shoot(). The server tells nothing of a moving pointer, so with one it always is.
    bool may_have_changed() const {
        return include_cursor_ || display_changed_ || damaged_ || everything_changed_ || !changes_.empty();
    }
    /// A picture, if there is anything that the last one didn't have.
    std::optional<CapturedFrame> shoot();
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
    Duration interval_;  ///< between two frames, at least
    Instant next_{};
    int damage_events_ = 0;
    int display_events_ = 0;
    Damage damage_ = 0;
    XserverRegion region_ = 0;

    Display display_;
    std::optional<Instant> missed_since_;  ///< the display, while it is off
    std::unique_ptr<XScreenImage> screen_;

    struct Copy {
        Bytes bgra;
        std::vector<DirtyRect> outdated;  ///< differs there from the last copy
    };
    base::Pool<Copy> copies_;
    std::shared_ptr<const Bytes> last_copy_;
    XCursorImage pointer_;  ///< as the last picture shows it

    bool display_changed_ = true;
    bool damaged_ = false;  ///< the server knows where
    bool everything_changed_ = true;
    std::vector<DirtyRect> changes_;
};

}  // namespace quillomar::platform

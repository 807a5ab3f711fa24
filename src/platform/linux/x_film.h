#pragma once

#include <X11/extensions/Xdamage.h>
#include <X11/extensions/Xfixes.h>

#include <optional>
#include <span>
#include <vector>

#include "base/buffer_pool.h"
#include "platform/linux/x_pointer.h"
#include "platform/linux/x_screen_image.h"

namespace quillomar::platform {

/// Takes pictures of a display, and knows when there is something new to see. Belongs to one thread at a
/// time.
class XFilm {
 public:
    static std::expected<std::unique_ptr<XFilm>, CaptureError> of(std::uint32_t display, bool include_cursor);

    /// Has something to read when the server has news for follow().
    int descriptor() const { return connection_.descriptor(); }
    /// Takes in the news; fails when there is nothing left to film.
    Outcome<CaptureError> follow();

    /// Whether it is time to shoot(). The server tells nothing of a moving pointer, so with one it always is.
    bool may_have_changed() const {
        return include_cursor_ || display_changed_ || damaged_ || everything_changed_ || !changes_.empty();
    }
    /// A picture, if there is anything that the last one shown didn't have.
    std::optional<CapturedFrame> shoot();
    /// The last picture has found its viewer.
    void shown();

 private:
    XFilm(XConnection connection, std::uint32_t display, bool include_cursor)
        : connection_(std::move(connection)), include_cursor_(include_cursor), display_{.number = display} {}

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
    const Bytes* last_shown_ = nullptr;
    XCursorImage pointer_;  ///< as the last picture shows it

    bool display_changed_ = true;
    bool damaged_ = false;  ///< the server knows where
    bool everything_changed_ = true;
    std::vector<DirtyRect> changes_;
};

}  // namespace quillomar::platform

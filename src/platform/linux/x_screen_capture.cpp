#include "platform/linux/x_screen_capture.h"

#include <X11/extensions/Xrandr.h>

#include <algorithm>
#include <utility>

#include "base/poll.h"
#include "platform/linux/x_screens.h"

namespace quillomar::platform {
namespace {

using namespace capture_error;

/// A display is off for a moment while its mode changes. After this time, it counts as disconnected.
constexpr Duration kMaxAbsence = 2s;
/// Maximum number of reads per frame. Each further one costs as much as copying about 10,000 pixels.
constexpr std::size_t kMaxReads = 4;

void copy_part(const DirtyRect& part, std::size_t width, const Bytes& from, Bytes& to) {
    for (std::size_t row = part.y; row < part.y + part.height; ++row) {
        const std::size_t begin = 4 * (row * width + part.x);
        std::copy_n(&from[begin], std::size_t{4} * part.width, &to[begin]);
    }
}

XRectangle area_of(const XFixesCursorImage& pointer) {
    return {.x = static_cast<short>(pointer.x - pointer.xhot),
            .y = static_cast<short>(pointer.y - pointer.yhot),
            .width = pointer.width,
            .height = pointer.height};
}

}  // namespace

std::expected<std::unique_ptr<ScreenCapture>, CaptureError> XScreenCapture::start(
    std::uint32_t display, const Screens::Settings& settings) {
    TRY(XConnection connection, XConnection::open());
    std::unique_ptr<XScreenCapture> capture(new XScreenCapture(std::move(connection), display, settings));
    ::Display* server = capture->connection_.get();
    int errors = 0;
    if (!XDamageQueryExtension(server, &capture->damage_events_, &errors) ||
        !XRRQueryExtension(server, &capture->display_events_, &errors)) {
        return fail(OsError{-1, "the X server doesn't report changes"});
    }
    const Window root = capture->connection_.root();
    XRRSelectInput(server, root, RRScreenChangeNotifyMask | RRCrtcChangeNotifyMask);
    // This event reports when a part of a display becomes a separate monitor.
    XSelectInput(server, root, StructureNotifyMask);
    capture->damage_ = XDamageCreate(server, root, XDamageReportNonEmpty);
    capture->region_ = XFixesCreateRegion(server, nullptr, 0);
    TRY_DO(capture->find_display());
    return capture;
}

std::expected<std::optional<CapturedFrame>, CaptureError> XScreenCapture::next_frame(Instant deadline) {
    while (true) {
        TRY_DO(process_events());
        const Instant now = base::monotonic_now();
        const bool due = may_have_changed();
        if (due && now >= next_) {
            next_ = now + interval_;
            if (auto frame = capture_frame()) return frame;
            continue;  // capture_frame() may have read further events
        }
        if (now >= deadline) return std::nullopt;
        (void)base::wait_for_input({connection_.descriptor()}, due ? std::min(next_, deadline) : deadline);
    }
}

Outcome<CaptureError> XScreenCapture::find_display() {
    const std::vector<Display> displays = x_displays(connection_);
    const Instant now = base::monotonic_now();
    const auto found = std::ranges::find(displays, display_.number, &Display::number);
    if (found == displays.end()) {
        if (!missed_since_) missed_since_ = now;
        if (screen_ && now - *missed_since_ <= kMaxAbsence) return {};
        return fail(DeviceUnavailable{"the display is gone"});
    }
    missed_since_.reset();
    display_changed_ = false;
    if (screen_ && *found == display_) return {};
    display_ = *found;
    screen_.reset();  // releases its memory before the new one is allocated
    TRY(screen_, XScreenImage::of(connection_, display_));
    copies_.clear();
    everything_changed_ = true;
    return {};
}

Outcome<CaptureError> XScreenCapture::process_events() {
    do {
        while (XPending(connection_.get()) > 0) {
            XEvent event;
            XNextEvent(connection_.get(), &event);
            if (event.type == damage_events_ + XDamageNotify) damaged_ = true;
            if (event.type == display_events_ + RRScreenChangeNotify) XRRUpdateConfiguration(&event);
            if (event.type == ConfigureNotify ||
                (event.type >= display_events_ && event.type <= display_events_ + RRNotify)) {
                display_changed_ = true;
            }
        }
        if (connection_.lost()) return fail(DeviceUnavailable{"the X server is gone"});
        if (display_changed_) TRY_DO(find_display());
        // find_display() may have read further events.
    } while (XEventsQueued(connection_.get(), QueuedAlready) > 0);
    return {};
}

std::optional<CapturedFrame> XScreenCapture::capture_frame() {
    if (display_changed_) return std::nullopt;
    if (damaged_) collect_damage();
    if (include_cursor_) follow_pointer();
    if (!everything_changed_ && changes_.empty()) return std::nullopt;

    // The pointer must be drawn again, because it isn't part of the pixels that the server returns.
    if (pointer_) note_change(area_of(*pointer_));
    if (changes_.size() > kMaxReads) changes_ = {bounding_rect(changes_)};
    if (everything_changed_) changes_ = {whole()};
    auto pixels = copy_screen();
    if (!pixels) {
        display_changed_ = true;
        return std::nullopt;
    }
    CapturedFrame frame;
    frame.pixels = pixels;
    frame.width = screen_->width();
    frame.height = screen_->height();
    frame.captured_at_us = base::unix_time_us();
    if (!everything_changed_) frame.dirty_rects = std::move(changes_);
    frame.changed_from = last_copy_.get();
    last_copy_ = std::move(pixels);
    everything_changed_ = false;
    changes_.clear();
    return frame;
}

/// Creates the pixels of the next frame, by updating a copy that is no longer in use. Only `changes_` are
/// read from the display: other areas may already contain newer changes, which the frame's dirty rects don't
/// include yet. Returns nullptr if the display has changed.
std::shared_ptr<const Bytes> XScreenCapture::copy_screen() {
    for (const auto& copy : copies_.kept()) {
        for (const DirtyRect& change : changes_) add_dirty_rect(copy->outdated, change);
    }
    const auto copy = copies_.take();
    if (copy->bgra.empty()) {
        copy->bgra.resize(std::size_t{4} * screen_->width() * screen_->height());
        copy->outdated = {whole()};
    }
    for (const DirtyRect& part : copy->outdated) {
        const auto has_part = [&](const DirtyRect& change) { return contains(change, part); };
        if (std::ranges::none_of(changes_, has_part))
            copy_part(part, screen_->width(), *last_copy_, copy->bgra);
    }
    for (const DirtyRect& change : changes_) {
        if (!screen_->read(change, copy->bgra.data())) return nullptr;
    }
    copy->outdated.clear();
    if (pointer_) draw_pointer(copy->bgra);
    return {copy, &copy->bgra};
}

void XScreenCapture::collect_damage() {
    damaged_ = false;
    XDamageSubtract(connection_.get(), damage_, 0, region_);
    int count = 0;
    XRectangle* areas = XFixesFetchRegion(connection_.get(), region_, &count);
    for (const XRectangle& area : std::span(areas, static_cast<std::size_t>(count))) note_change(area);
    if (areas) XFree(areas);
}

/// Converts an area of the desktop to a part of the frame. If the display's size is odd, the last row or
/// column is duplicated, so the part includes the duplicate.
std::optional<DirtyRect> XScreenCapture::on_display(const XRectangle& area) const {
    const int left = std::max(area.x - display_.x, 0);
    const int top = std::max(area.y - display_.y, 0);
    int right = std::min(area.x - display_.x + area.width, static_cast<int>(display_.pixel_width));
    int bottom = std::min(area.y - display_.y + area.height, static_cast<int>(display_.pixel_height));
    if (left >= right || top >= bottom) return std::nullopt;
    if (right == static_cast<int>(display_.pixel_width)) right = static_cast<int>(screen_->width());
    if (bottom == static_cast<int>(display_.pixel_height)) bottom = static_cast<int>(screen_->height());
    return DirtyRect{.x = static_cast<std::uint32_t>(left),
                     .y = static_cast<std::uint32_t>(top),
                     .width = static_cast<std::uint32_t>(right - left),
                     .height = static_cast<std::uint32_t>(bottom - top)};
}

void XScreenCapture::note_change(const XRectangle& area) {
    if (const auto part = on_display(area)) add_dirty_rect(changes_, *part);
}

void XScreenCapture::follow_pointer() {
    XCursorImage now = read_cursor(connection_);
    if (now && pointer_ && now->x == pointer_->x && now->y == pointer_->y &&
        now->cursor_serial == pointer_->cursor_serial) {
        return;
    }
    if (pointer_) note_change(area_of(*pointer_));
    if (now) note_change(area_of(*now));
    pointer_ = std::move(now);
}

void XScreenCapture::draw_pointer(Bytes& bgra) const {
    const XRectangle area = area_of(*pointer_);
    for (int row = 0; row < area.height; ++row) {
        const int y = area.y - display_.y + row;
        if (y < 0 || y >= static_cast<int>(display_.pixel_height)) continue;
        for (int column = 0; column < area.width; ++column) {
            const int x = area.x - display_.x + column;
            if (x < 0 || x >= static_cast<int>(display_.pixel_width)) continue;
            const std::size_t pixel =
                static_cast<std::size_t>(y) * screen_->width() + static_cast<std::size_t>(x);
            blend_argb(static_cast<std::uint32_t>(pointer_->pixels[row * area.width + column]),
                       &bgra[4 * pixel]);
        }
    }
}

}  // namespace quillomar::platform

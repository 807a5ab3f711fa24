#include "platform/linux/gnome_capture.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <thread>

namespace quillomar::platform {
namespace {

using namespace capture_error;

constexpr Duration kUnlockCheckInterval = 1s;
constexpr Duration kAbsenceCheckInterval = 100ms;
constexpr Duration kEndCheckInterval = 100ms;

/// Returns the parts in which two pictures of the same size differ. GNOME doesn't report them: even newer
/// versions report the whole display after each change.
std::vector<DirtyRect> find_changes(const Bytes& before, const Bytes& now, std::uint32_t width) {
    constexpr std::uint32_t kStep = 64;  ///< pixels that are compared at once
    std::vector<DirtyRect> changes;
    const auto rows = static_cast<std::uint32_t>(now.size() / 4 / width);
    for (std::uint32_t row = 0; row < rows; ++row) {
        std::uint32_t left = width, right = 0;
        for (std::uint32_t x = 0; x < width; x += kStep) {
            const std::uint32_t end = std::min(x + kStep, width);
            const std::size_t at = 4 * (std::size_t{row} * width + x);
            if (std::memcmp(&before[at], &now[at], std::size_t{4} * (end - x)) == 0) continue;
            left = std::min(left, x);
            right = end;
        }
        if (right == 0) continue;
        const DirtyRect change{.x = left, .y = row, .width = right - left, .height = 1};
        if (!changes.empty() && changes.back().y + changes.back().height == row) {
            changes.back() = bounding_rect(std::array{changes.back(), change});
        } else {
            add_dirty_rect(changes, change);
        }
    }
    return changes;
}

/// Draws a bright padlock on a dark background.
GnomeStream::Picture draw_padlock(std::uint32_t width, std::uint32_t height) {
    Bytes bgra;
    bgra.reserve(std::size_t{4} * width * height);
    const double unit = std::min(width, height) / 12.0;
    for (std::uint32_t y = 0; y < height; ++y) {
        const double down = (y - height / 2.0) / unit;  // from the centre
        for (std::uint32_t x = 0; x < width; ++x) {
            const double aside = std::abs(x - width / 2.0) / unit;
            const bool body = aside < 1.5 && down > 0 && down < 2.2;
            const double radius = std::hypot(aside, std::min(down + 0.8, 0.0));
            const bool shackle = down <= 0 && radius > 0.7 && radius < 1.1;
            const std::uint8_t grey = body || shackle ? 0xD0 : 0x20;
            bgra.insert(bgra.end(), {grey, grey, grey, 0xFF});
        }
    }
    return {.pixels = std::make_shared<const Bytes>(std::move(bgra)), .width = width, .height = height};
}

}  // namespace

Outcome<CaptureError> GnomeCapture::connect() {
    const Instant start = base::monotonic_now();
    auto session = sessions_->open(display_, frame_rate_);
    const Instant now = base::monotonic_now();
    locked_ = !session && std::holds_alternative<PermissionDenied>(session.error());
    if (session) {
        session_ = *std::move(session);
        last_picture_ = 0;
        last_pixels_.reset();
        next_attempt_ = now + first_frame_timeout_;
    } else if (locked_) {
        end_blank_gnome_screen();
        next_attempt_ = now + kUnlockCheckInterval;
    } else if (start < absence_end_) {
        next_attempt_ = now + kAbsenceCheckInterval;
    } else {
        return fail(std::move(session).error());
    }
    return {};
}

std::expected<std::optional<CapturedFrame>, CaptureError> GnomeCapture::next_frame(Instant deadline) {
    while (true) {
        if (!session_ && base::monotonic_now() >= next_attempt_) TRY_DO(connect());
        if (!session_) {
            if (locked_ && !last_pixels_) {
                TRY(auto picture, padlock());
                return frame_of(std::move(picture));
            }
            std::this_thread::sleep_until(std::min(deadline, next_attempt_));
            if (base::monotonic_now() >= deadline) return std::nullopt;
            continue;
        }
        auto picture = next_picture(last_pixels_ ? deadline : std::min(deadline, next_attempt_));
        if (!picture) {
            if (std::holds_alternative<StoppedByUser>(picture.error()))
                return fail(std::move(picture).error());
            session_.reset();
            last_pixels_.reset();
            next_attempt_ = {};
            absence_end_ = base::monotonic_now() + kMaxAbsence;
        } else if (*picture) {
            if (auto frame = frame_of(**std::move(picture))) return frame;
        } else {
            // GNOME loses the first frame if it is ready before PipeWire's buffers, and only sends the next
            // one after a change.
            if (!last_pixels_ && base::monotonic_now() >= next_attempt_) {
                session_->stream().request_picture();
                first_frame_timeout_ *= 2;  // the computer may be too slow
                next_attempt_ = base::monotonic_now() + first_frame_timeout_;
            }
            if (base::monotonic_now() >= deadline) return std::nullopt;
        }
    }
}

/// Returns std::nullopt if there is no new picture until the deadline. After an error, the stream can't be
/// used any longer.
std::expected<std::optional<GnomeStream::Picture>, CaptureError> GnomeCapture::next_picture(
    Instant deadline) {
    while (true) {
        auto end = session_->end();
        // GNOME then closes the session, too, but not because of the user.
        if (session_->stream().disconnected()) return fail(DeviceUnavailable{"PipeWire has exited"});
        if (end) return fail(*std::move(end));
        const Instant now = base::monotonic_now();
        auto picture =
            session_->stream().next_picture(last_picture_, std::min(deadline, now + kEndCheckInterval));
        if (picture) last_picture_ = picture->number;
        if (picture || now >= deadline) return picture;
    }
}

std::expected<GnomeStream::Picture, CaptureError> GnomeCapture::padlock() const {
    TRY(const std::vector<GnomeDisplay> displays, gnome_displays());
    const auto found =
        std::ranges::find(displays, display_, [](const GnomeDisplay& each) { return each.display.number; });
    if (found == displays.end()) return fail(DeviceUnavailable{"the display is gone"});
    const auto [width, height] = std::pair(found->display.pixel_width, found->display.pixel_height);
    return draw_padlock(width + width % 2, height + height % 2);
}

/// Returns std::nullopt if the picture is the same as the last one.
std::optional<CapturedFrame> GnomeCapture::frame_of(GnomeStream::Picture picture) {
    CapturedFrame frame;
    if (last_pixels_ && last_pixels_->size() == picture.pixels->size()) {
        frame.dirty_rects = find_changes(*last_pixels_, *picture.pixels, picture.width);
        if (frame.dirty_rects->empty()) return std::nullopt;
    }
    frame.pixels = picture.pixels;
    frame.width = picture.width;
    frame.height = picture.height;
    frame.captured_at_us = base::unix_time_us();
    frame.changed_from = last_pixels_.get();
    first_frame_timeout_ = kFirstFrameTimeout;
    last_pixels_ = std::move(picture.pixels);
    return frame;
}

}  // namespace quillomar::platform

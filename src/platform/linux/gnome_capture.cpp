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
/// A display is off for a moment while its mode changes, and PipeWire may be restarted. After this time, they
/// count as disconnected.
constexpr Duration kMaxAbsence = 2s;
constexpr Duration kAbsenceCheckInterval = 100ms;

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

std::expected<std::unique_ptr<ScreenCapture>, CaptureError> GnomeCapture::start(
    std::shared_ptr<SharedGnomeSession> session, std::uint32_t display, const Screens::Settings& settings) {
    std::unique_ptr<GnomeCapture> capture(new GnomeCapture(std::move(session), display, settings));
    TRY_DO(capture->connect());
    return capture;
}

std::expected<std::unique_ptr<GnomeStream>, CaptureError> GnomeCapture::open_stream() {
    TRY(auto session, session_->open());
    return GnomeStream::connect(std::move(session), display_, frame_rate_);
}

Outcome<CaptureError> GnomeCapture::connect() {
    auto stream = open_stream();
    const Instant now = base::monotonic_now();
    locked_ = !stream && std::holds_alternative<PermissionDenied>(stream.error());
    if (stream) {
        stream_ = *std::move(stream);
        last_pixels_.reset();
        next_attempt_ = now + first_frame_timeout_;
        first_frame_timeout_ *= 2;  // the computer may be too slow
    } else if (locked_) {
        end_blank_gnome_screen();
        next_attempt_ = now + kUnlockCheckInterval;
    } else if (now < absence_end_) {
        next_attempt_ = now + kAbsenceCheckInterval;
    } else {
        return fail(std::move(stream).error());
    }
    return {};
}

std::expected<std::optional<CapturedFrame>, CaptureError> GnomeCapture::next_frame(Instant deadline) {
    while (true) {
        if (!stream_ && base::monotonic_now() >= next_attempt_) TRY_DO(connect());
        if (!stream_) {
            if (locked_ && !last_pixels_) {
                TRY(auto picture, padlock());
                return frame_of(std::move(picture));
            }
            std::this_thread::sleep_until(std::min(deadline, next_attempt_));
            if (base::monotonic_now() >= deadline) return std::nullopt;
            continue;
        }
        auto picture = stream_->next_picture(last_pixels_ ? deadline : std::min(deadline, next_attempt_));
        if (!picture) {
            if (std::holds_alternative<StoppedByUser>(picture.error()))
                return fail(std::move(picture).error());
            stream_.reset();
            last_pixels_.reset();
            next_attempt_ = {};
            absence_end_ = base::monotonic_now() + kMaxAbsence;
        } else if (*picture) {
            if (auto frame = frame_of(**std::move(picture))) return frame;
        } else {
            // GNOME loses the first frame if it is ready before PipeWire's buffers, and only sends the next
            // one after a change, or for a new stream.
            if (!last_pixels_ && base::monotonic_now() >= next_attempt_) TRY_DO(connect());
            if (base::monotonic_now() >= deadline) return std::nullopt;
        }
    }
}

std::expected<GnomeStream::Picture, CaptureError> GnomeCapture::padlock() const {
    auto bus = Bus::session();
    if (!bus) return fail(DeviceUnavailable{"no desktop"});
    TRY(const std::vector<GnomeDisplay> displays, gnome_displays(*bus));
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

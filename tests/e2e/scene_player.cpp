#include "scene_player.h"

#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <X11/extensions/XShm.h>
#include <sys/ipc.h>
#include <sys/shm.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <stdexcept>
#include <thread>

namespace quillomar::e2e {
namespace {

/// The time is drawn as a row of black and white squares: the microseconds, followed by the sum of their
/// bytes as a checksum.
constexpr std::uint32_t kSquare = 8;
constexpr std::uint32_t kBits = 56;

struct Place {
    std::uint32_t x, y;
};
/// The time is drawn inside the window whose content changes.
Place place_of_time(std::uint32_t width, std::uint32_t height) { return {width / 2, height / 6}; }

std::uint64_t with_check(std::uint64_t microseconds) {
    std::uint64_t sum = 0;
    for (int shift = 0; shift < 48; shift += 8) sum += microseconds >> shift & 0xFF;
    return microseconds << 8 | (sum & 0xFF);
}

void write_time(std::uint8_t* pixels, std::uint32_t width, Place at, Instant now) {
    const std::uint64_t value = with_check(static_cast<std::uint64_t>(now.time_since_epoch() / 1us));
    for (std::uint32_t y = 0; y < kSquare; ++y) {
        std::uint8_t* row = pixels + 4 * (std::size_t{at.y + y} * width + at.x);
        for (std::uint32_t bit = 0; bit < kBits; ++bit)
            std::memset(row + 4 * bit * kSquare, (value >> bit & 1) != 0 ? 255 : 0, 4 * kSquare);
    }
}

/// An image in shared memory, which the X server reads directly.
class SharedImage {
 public:
    SharedImage(Display* display, unsigned width, unsigned height) : display_(display) {
        image_ = XShmCreateImage(display, DefaultVisual(display, DefaultScreen(display)), 24, ZPixmap,
                                 nullptr, &segment_, width, height);
        segment_.shmid = ::shmget(IPC_PRIVATE, std::size_t{4} * width * height, IPC_CREAT | 0600);
        segment_.shmaddr = image_->data = static_cast<char*>(::shmat(segment_.shmid, nullptr, 0));
        segment_.readOnly = True;
        XShmAttach(display, &segment_);
        XSync(display, False);
        ::shmctl(segment_.shmid, IPC_RMID, nullptr);
    }
    std::uint8_t* pixels() { return reinterpret_cast<std::uint8_t*>(image_->data); }
    void show(Window window, GC pen, Place from, unsigned width, unsigned height) {
        const int x = static_cast<int>(from.x), y = static_cast<int>(from.y);
        XShmPutImage(display_, window, pen, image_, x, y, x, y, width, height, False);
    }

 private:
    Display* display_;
    XShmSegmentInfo segment_{};
    XImage* image_;
};

}  // namespace

void play_scene(std::uint32_t width, std::uint32_t height, testing::Activity activity,
                std::uint32_t frames_per_second) {
    Display* display = XOpenDisplay(nullptr);
    if (display == nullptr) throw std::runtime_error("can't open the display");
    XSetWindowAttributes attributes{};
    attributes.override_redirect = True;
    const Window window =
        XCreateWindow(display, DefaultRootWindow(display), 0, 0, width, height, 0, CopyFromParent,
                      InputOutput, CopyFromParent, CWOverrideRedirect, &attributes);
    XMapRaised(display, window);
    GC pen = XCreateGC(display, window, 0, nullptr);
    SharedImage picture(display, width, height);
    testing::DesktopScene scene(width, height, activity, frames_per_second);
    const Place time = place_of_time(width, height);
    const Place typed{time.x, height / 6 + height * 2 / 3 - 16};

    auto before = scene.next();
    std::memcpy(picture.pixels(), before.pixels->data(), before.pixels->size());
    picture.show(window, pen, {0, 0}, width, height);
    XSync(display, False);
    for (Instant due = base::monotonic_now();; due += Duration(1s) / frames_per_second) {
        auto next = scene.next();
        const bool changed = *next.pixels != *before.pixels;
        if (changed) std::memcpy(picture.pixels(), next.pixels->data(), next.pixels->size());
        before = std::move(next);
        std::this_thread::sleep_until(due);
        if (!changed) continue;
        write_time(picture.pixels(), width, time, base::monotonic_now());
        if (activity == testing::Activity::Typing) {
            picture.show(window, pen, typed, width * 7 / 16, 16);
            picture.show(window, pen, time, kBits * kSquare, kSquare);
        } else {
            picture.show(window, pen, time, width * 7 / 16, height * 2 / 3);
        }
        XSync(display, False);
    }
}

std::optional<Instant> time_shown_in(const codec::DecodedFrame& picture) {
    const Place at = place_of_time(picture.width, picture.height);
    std::uint64_t value = 0;
    for (std::uint64_t bit = 0; bit < kBits; ++bit) {
        const std::size_t x = at.x + bit * kSquare + kSquare / 2, y = at.y + kSquare / 2;
        const std::uint8_t green = (*picture.bgra)[4 * (y * picture.width + x) + 1];
        value |= std::uint64_t{green > 127} << bit;
    }
    if (value == 0 || with_check(value >> 8) != value) return std::nullopt;
    return Instant(std::chrono::microseconds(value >> 8));
}

double blur_of_text(const codec::DecodedFrame& picture) {
    constexpr int kInk = 0x20, kPaper = 0xFC;
    const Place window = place_of_time(picture.width, picture.height);
    std::uint64_t blur = 0, count = 0;
    for (std::uint32_t y = window.y + kSquare; y < window.y + picture.height * 2 / 3; ++y) {
        for (std::uint32_t x = window.x; x < window.x + picture.width * 7 / 16; ++x, ++count) {
            const int green = (*picture.bgra)[4 * (std::size_t{y} * picture.width + x) + 1];
            blur += static_cast<std::uint64_t>(std::min(std::abs(green - kInk), std::abs(green - kPaper)));
        }
    }
    return static_cast<double>(blur) / static_cast<double>(count);
}

}  // namespace quillomar::e2e

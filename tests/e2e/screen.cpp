#include "screen.h"

#include <X11/Xutil.h>
#include <X11/extensions/Xfixes.h>

#include <algorithm>
#include <array>
#include <cstdlib>

namespace quillomar::e2e {

Picture screenshot(Display* display) {
    const Window root = DefaultRootWindow(display);
    XWindowAttributes screen;  // its size may have changed since the display was opened
    XGetWindowAttributes(display, root, &screen);
    const auto width = static_cast<unsigned>(screen.width), height = static_cast<unsigned>(screen.height);
    XImage* image = XGetImage(display, root, 0, 0, width, height, AllPlanes, ZPixmap);
    Picture picture{width, height, Bytes(std::size_t{4} * width * height)};
    std::copy_n(reinterpret_cast<const std::uint8_t*>(image->data), picture.bgra.size(), picture.bgra.data());
    XDestroyImage(image);
    return picture;
}

Picture screenshot_with_pointer(Display* display) {
    Picture picture = screenshot(display);
    XFixesCursorImage* pointer = XFixesGetCursorImage(display);
    Bytes rgba;
    for (int i = 0; i < pointer->width * pointer->height; ++i) {
        for (const int shift : {16, 8, 0, 24})
            rgba.push_back(static_cast<std::uint8_t>(pointer->pixels[i] >> shift));
    }
    draw_image(picture, pointer->x - pointer->xhot, pointer->y - pointer->yhot, pointer->width, rgba);
    XFree(pointer);
    return picture;
}

void show(Display* display, Window window, const Picture& picture) {
    Visual* visual = DefaultVisual(display, DefaultScreen(display));
    XImage* image = XCreateImage(display, visual, 24, ZPixmap, 0,
                                 reinterpret_cast<char*>(const_cast<std::uint8_t*>(picture.bgra.data())),
                                 picture.width, picture.height, 32, 0);
    GC pen = XCreateGC(display, window, 0, nullptr);
    XPutImage(display, window, pen, image, 0, 0, 0, 0, picture.width, picture.height);
    XFreeGC(display, pen);
    image->data = nullptr;  // the pixels belong to `picture`
    XDestroyImage(image);
    XSync(display, False);
}

double worst_difference(const Picture& one, const Picture& other) {
    constexpr std::uint32_t kBlock = 4;
    if (one.width != other.width || one.height != other.height) return 255;
    int worst = 0;
    for (std::uint32_t top = 0; top + kBlock <= one.height; top += kBlock) {
        for (std::uint32_t left = 0; left + kBlock <= one.width; left += kBlock) {
            std::array<int, 3> sums{};
            for (std::uint32_t i = 0; i < kBlock * kBlock; ++i) {
                const std::size_t at = 4 * (std::size_t{top + i / kBlock} * one.width + left + i % kBlock);
                for (std::size_t colour = 0; colour < 3; ++colour)
                    sums[colour] += one.bgra[at + colour] - other.bgra[at + colour];
            }
            for (const int sum : sums) worst = std::max(worst, std::abs(sum));
        }
    }
    return static_cast<double>(worst) / (kBlock * kBlock);
}

}  // namespace quillomar::e2e

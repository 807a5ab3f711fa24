#pragma once

#include <X11/Xlib.h>
#include <X11/Xutil.h>

#include <chrono>
#include <clocale>
#include <string>
#include <thread>
#include <vector>

namespace quillomar::testing {

/// A window that covers a corner of the display. Tests can draw in it, and it records keyboard and mouse
/// input.
class TestWindow {
 public:
    /// With `managed`, the desktop's window manager places the window and gives it the keyboard focus.
    TestWindow(unsigned width, unsigned height, bool managed = false) {
        std::setlocale(LC_CTYPE, "C.UTF-8");
        XSetLocaleModifiers("@im=none");
        display_ = XOpenDisplay(nullptr);
        // Keeps the process alive if a test stops the server.
        XSetIOErrorExitHandler(display_, [](::Display*, void*) {}, nullptr);
        XSetWindowAttributes attributes{};
        attributes.override_redirect = !managed;
        attributes.event_mask = KeyPressMask | KeyReleaseMask | ButtonPressMask | ButtonReleaseMask |
                                PointerMotionMask | ExposureMask | FocusChangeMask;
        window_ = XCreateWindow(display_, DefaultRootWindow(display_), 0, 0, width, height, 0, CopyFromParent,
                                InputOutput, CopyFromParent, CWOverrideRedirect | CWEventMask, &attributes);
        XMapRaised(display_, window_);
        XEvent event;
        XWindowEvent(display_, window_, ExposureMask, &event);
        if (!managed) XSetInputFocus(display_, window_, RevertToNone, CurrentTime);
        XWindowEvent(display_, window_, FocusChangeMask, &event);
        method_ = XOpenIM(display_, nullptr, nullptr, nullptr);
        context_ = XCreateIC(method_, XNInputStyle, XIMPreeditNothing | XIMStatusNothing, XNClientWindow,
                             window_, nullptr);
        XKeysymToKeycode(display_, 'a');  // Xlib only follows keyboard changes after a first lookup
        XSync(display_, False);
    }
    ~TestWindow() {
        XDestroyIC(context_);
        XCloseIM(method_);
        XCloseDisplay(display_);
    }
    TestWindow(const TestWindow&) = delete;
    TestWindow& operator=(const TestWindow&) = delete;

    ::Display* display() const { return display_; }
    Window window() const { return window_; }

    /// `colour` is 0xRRGGBB.
    void fill(int x, int y, unsigned width, unsigned height, unsigned long colour) {
        XColor pen_colour{.pixel = 0,
                          .red = static_cast<unsigned short>((colour >> 16 & 255) * 257),
                          .green = static_cast<unsigned short>((colour >> 8 & 255) * 257),
                          .blue = static_cast<unsigned short>((colour & 255) * 257),
                          .flags = DoRed | DoGreen | DoBlue,
                          .pad = 0};
        XAllocColor(display_, DefaultColormap(display_, DefaultScreen(display_)), &pen_colour);
        GC pen = XCreateGC(display_, window_, 0, nullptr);
        XSetForeground(display_, pen, pen_colour.pixel);
        XFillRectangle(display_, window_, pen, x, y, width, height);
        XFreeGC(display_, pen);
        XSync(display_, False);
    }

    /// Waits up to 30 seconds until `expected` bytes have been typed. Returns the text.
    std::string typed(std::size_t expected) {
        receive([&] { return text_.size() >= expected; });
        return text_;
    }
    /// Waits for this number of mouse and key events and returns them. "+1" and "-1" stand for pressing and
    /// releasing the left button, "k+38" and "k-38" for the key with code 38.
    std::vector<std::string> events(std::size_t expected) {
        receive([&] { return events_.size() >= expected; });
        return std::exchange(events_, {});
    }
    /// Waits up to 30 seconds until the pointer is at this position on the screen.
    bool receives_pointer(int x, int y) {
        const auto is_there = [&] { return pointer_x_ == x && pointer_y_ == y; };
        receive(is_there);
        return is_there();
    }
    int pointer_x() const { return pointer_x_; }
    int pointer_y() const { return pointer_y_; }

 private:
    template <typename Done>
    void receive(Done&& done) {
        const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(30);
        while (!done() && std::chrono::steady_clock::now() < deadline) {
            if (XPending(display_) == 0) {
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
                continue;
            }
            XEvent event;
            XNextEvent(display_, &event);
            if (event.type == MappingNotify) XRefreshKeyboardMapping(&event.xmapping);
            if (!XFilterEvent(&event, 0)) take(event);
        }
    }

    void take(XEvent& event) {
        switch (event.type) {
            case KeyPress: {
                char text[64];
                KeySym symbol = 0;
                const int size =
                    Xutf8LookupString(context_, &event.xkey, text, sizeof text, &symbol, nullptr);
                text_.append(text, static_cast<std::size_t>(size));
                events_.push_back("k+" + std::to_string(event.xkey.keycode));
                break;
            }
            case KeyRelease: events_.push_back("k-" + std::to_string(event.xkey.keycode)); break;
            case ButtonPress: events_.push_back("+" + std::to_string(event.xbutton.button)); break;
            case ButtonRelease: events_.push_back("-" + std::to_string(event.xbutton.button)); break;
            case MotionNotify:
                pointer_x_ = event.xmotion.x_root;
                pointer_y_ = event.xmotion.y_root;
                break;
        }
    }

    ::Display* display_ = nullptr;
    Window window_ = 0;
    XIM method_ = nullptr;
    XIC context_ = nullptr;
    std::string text_;
    std::vector<std::string> events_;
    int pointer_x_ = -1;
    int pointer_y_ = -1;
};

}  // namespace quillomar::testing

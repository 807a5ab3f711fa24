/*
 * Operates the app from outside, over two channels. Questions go to the app as lines of text, and
 * each gets one line back that starts with "seen ": a name asks for a control, "?" for the visible
 * controls, "!" for the texts so far. Mouse and keyboard go to the X server as XTest events, so
 * they take the same way as real input. Replies don't say which question they belong to, so only
 * one thread may ask at a time.
 */
#include "simulated_user.h"

#include <X11/XKBlib.h>
#include <X11/extensions/XTest.h>
#include <X11/keysym.h>
#include <fmt/format.h>

#include <cstdlib>
#include <sstream>
#include <thread>

#include "screen.h"

namespace quillomar::e2e {
namespace {

constexpr Duration kPollInterval = 50ms;  // pause between two checks, and between two movements
constexpr char kTextSeparator = '\x1E';

void pause() { std::this_thread::sleep_for(kPollInterval); }

}  // namespace

SimulatedUser::SimulatedUser(const std::string& app) : app_({app}), display_(XOpenDisplay(nullptr)) {}

SimulatedUser::~SimulatedUser() { XCloseDisplay(display_); }

std::optional<Seen> SimulatedUser::look(const std::string& name) {
    app_.send_line(name);
    const auto line = app_.line_with("seen ", kUserTimeout);
    // No reply in time, or a reply without a position, both count as not visible.
    if (!line || *line == "seen ") return std::nullopt;
    // For example, "seen 10 20 80 30 Sign in" is a control at 10, 20 with size 80 by 30. get()
    // drops the one space before the text, so that getline returns the text without it.
    std::istringstream words(line->substr(5));
    Seen seen;
    words >> seen.x >> seen.y >> seen.width >> seen.height;
    words.get();
    std::getline(words, seen.text);
    return seen;
}

std::optional<Seen> SimulatedUser::see(const std::string& name, Duration timeout) {
    const Instant end = base::monotonic_now() + timeout;
    while (true) {
        // The first look comes before the check of the time, so a timeout of 0s asks whether the
        // control is visible right now.
        if (auto seen = look(name)) return seen;
        if (base::monotonic_now() > end) return std::nullopt;
        pause();
    }
}

std::string SimulatedUser::visible_controls() {
    app_.send_line("?");
    return app_.line_with("seen ").value_or("the app has ended");
}

std::vector<std::string> SimulatedUser::texts() {
    app_.send_line("!");
    const std::string reply = app_.line_with("seen ").value_or("");
    std::vector<std::string> texts;
    // Starts behind the prefix "seen ". After the last text find() returns npos, which min() turns
    // into the end of the reply, and the next start lies beyond it. A missing reply gives an empty
    // list.
    for (std::size_t from = 5, to = 0; from < reply.size(); from = to + 1) {
        to = std::min(reply.find(kTextSeparator, from), reply.size());
        texts.push_back(reply.substr(from, to - from));
    }
    return texts;
}

bool SimulatedUser::shows_text(const std::string& name, std::string_view text, Duration timeout) {
    const Instant end = base::monotonic_now() + timeout;
    while (true) {
        const auto seen = look(name);
        // Part of the text is enough: "Connected" is also found in "Connected · Office".
        if (seen && seen->text.find(text) != std::string::npos) return true;
        if (base::monotonic_now() > end) return false;
        pause();
    }
}

bool SimulatedUser::click(const std::string& name, Duration timeout) {
    auto seen = see(name, timeout);
    if (!seen) return false;
    // Compares two positions, one pause apart, until they are equal, because a click on a control
    // that still slides would miss it. If it vanishes meanwhile, its last position is used.
    for (bool moving = true; moving;) {
        pause();
        const Seen now = look(name).value_or(*seen);
        moving = now.x != seen->x || now.y != seen->y;
        seen = now;
    }
    click_at(seen->x + seen->width / 2, seen->y + seen->height / 2);
    return true;
}

bool SimulatedUser::double_click(const std::string& name) {
    const auto seen = see(name);
    if (!seen) return false;
    for (int i = 0; i < 2; ++i) click_at(seen->x + seen->width / 2, seen->y + seen->height / 2);
    return true;
}

void SimulatedUser::click_at(int x, int y, unsigned button) {
    XTestFakeMotionEvent(display_, -1, x, y, CurrentTime);
    // The last argument is a delay in milliseconds, so the button stays down for 30 ms.
    XTestFakeButtonEvent(display_, button, True, 10);
    XTestFakeButtonEvent(display_, button, False, 30);
    XSync(display_, False);
    pause();
}

void SimulatedUser::drag(int from_x, int from_y, int to_x, int to_y) {
    XTestFakeMotionEvent(display_, -1, from_x, from_y, CurrentTime);
    XTestFakeButtonEvent(display_, 1, True, 10);
    constexpr int kSteps = 12;
    for (int i = 1; i <= kSteps; ++i) {
        // Multiplying before dividing avoids a growing rounding error: a distance of 200 gives 16,
        // 33, 50 and so on, and the twelfth step is exactly 200.
        XTestFakeMotionEvent(display_, -1, from_x + (to_x - from_x) * i / kSteps,
                             from_y + (to_y - from_y) * i / kSteps, 16);
    }
    XTestFakeButtonEvent(display_, 1, False, 20);
    XSync(display_, False);
    pause();
}

void SimulatedUser::turn_wheel(int x, int y, int clicks) {
    // X reports the wheel as buttons: 4 is up, 5 is down.
    const unsigned button = clicks > 0 ? 5 : 4;
    for (int i = 0; i < std::abs(clicks); ++i) click_at(x, y, button);
}

void SimulatedUser::key(unsigned long symbol, bool down) {
    XTestFakeKeyEvent(display_, XKeysymToKeycode(display_, symbol), down, 5);
}

void SimulatedUser::type(std::string_view text) {
    for (const char letter : text) {
        // The key symbols of Latin-1 characters have the same numbers as the characters. The cast
        // to unsigned char comes first to avoid negative values.
        const auto symbol = static_cast<KeySym>(static_cast<unsigned char>(letter));
        const KeyCode code = XKeysymToKeycode(display_, symbol);
        // If the key alone gives another symbol, Shift is needed: the key for "H" gives "h".
        const bool shifted = XkbKeycodeToKeysym(display_, code, 0, 0) != symbol;
        if (shifted) key(XK_Shift_L, true);
        key(symbol, true);
        key(symbol, false);
        if (shifted) key(XK_Shift_L, false);
        XSync(display_, False);
    }
    pause();
}

void SimulatedUser::press(const std::string& keys) {
    std::vector<KeySym> held;
    std::istringstream names(keys);
    // X has separate names for the left and right modifiers, so "Control+v" becomes Control_L and
    // v.
    for (std::string name; std::getline(names, name, '+');)
        held.push_back(XStringToKeysym(
            name == "Control" || name == "Shift" || name == "Alt" ? (name + "_L").c_str() : name.c_str()));
    for (const KeySym symbol : held) key(symbol, true);
    // Releases in reverse order, so that the modifier is still down when the key goes up.
    for (auto symbol = held.rbegin(); symbol != held.rend(); ++symbol) key(*symbol, false);
    XSync(display_, False);
    pause();
}

bool SimulatedUser::fill(const std::string& name, std::string_view text) {
    if (!click(name)) return false;
    press("Control+a");
    type(text);
    return true;
}

void SimulatedUser::wait(Duration time) {
    std::this_thread::sleep_for(time);
    for (int round = 0; round < 2; ++round) look("");  // timers are handled between two rounds
}

void SimulatedUser::wait_for_window_manager() {
    ::Display* const display = XOpenDisplay(nullptr);
    // Window managers that follow the EWMH standard set this property on the root window. Until
    // then, its type is None.
    const Atom check = XInternAtom(display, "_NET_SUPPORTING_WM_CHECK", False);
    Atom type = None;
    while (type == None) {
        int format = 0;
        unsigned long items = 0, left = 0;
        unsigned char* value = nullptr;
        XGetWindowProperty(display, DefaultRootWindow(display), check, 0, 1, False, AnyPropertyType, &type,
                           &format, &items, &left, &value);
        XFree(value);
        pause();
    }
    XCloseDisplay(display);
}

void SimulatedUser::save_screenshot(const std::string& name) const {
    const char* const folder = std::getenv("QUILLOMAR_PICTURES");
    if (folder) write_png(fmt::format("{}/{}.png", folder, name), screenshot_with_pointer(display_));
}

}  // namespace quillomar::e2e

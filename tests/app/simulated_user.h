#pragma once

#include <X11/Xlib.h>

#include <filesystem>
#include <optional>

#include "program.h"

namespace quillomar::e2e {

/// Timeout for what a user waits for. Much longer than it takes on a busy machine.
constexpr Duration kUserTimeout = 60s;

/// A control that is visible on the screen.
struct Seen {
    int x = 0, y = 0, width = 0, height = 0;
    std::string text;
};

/// Simulates a user of the app: finds visible controls by their names, and operates them with mouse and
/// keyboard.
class SimulatedUser {
 public:
    /// Starts the app, quillomar-watched, on the display in DISPLAY.
    explicit SimulatedUser(const std::string& app);
    ~SimulatedUser();

    /// Waits until the control is visible, and returns its position.
    std::optional<Seen> see(const std::string& name, Duration timeout = kUserTimeout);
    /// Returns the names of all visible controls, for failure messages.
    std::string visible_controls();
    /// Returns all texts that the app has shown so far, without duplicates.
    std::vector<std::string> texts();
    /// Returns true if the control shows this text within the time.
    bool shows_text(const std::string& name, std::string_view text, Duration timeout = kUserTimeout);
    /// Clicks the control once it is visible and no longer moves. Returns false if it doesn't become visible.
    bool click(const std::string& name, Duration timeout = kUserTimeout);
    bool double_click(const std::string& name);
    void click_at(int x, int y, unsigned button = 1);
    void drag(int from_x, int from_y, int to_x, int to_y);
    void turn_wheel(int x, int y, int clicks);

    void type(std::string_view text);
    /// Presses a key such as "Return", or several keys together, such as "Control+v".
    void press(const std::string& keys);
    /// Replaces the field's content.
    bool fill(const std::string& name, std::string_view text);

    /// Waits for this time, and until the app has handled all events up to then.
    void wait(Duration time);
    /// Waits until the window manager is ready. An app that starts earlier may never get its window.
    static void wait_for_window_manager();
    /// Saves a screenshot in the folder QUILLOMAR_PICTURES, if it is set.
    void save_screenshot(const std::string& name) const;

    Program& app() { return app_; }

 private:
    std::optional<Seen> look(const std::string& name);
    void key(unsigned long symbol, bool down);

    Program app_;
    ::Display* const display_;
};

}  // namespace quillomar::e2e

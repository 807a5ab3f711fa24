#pragma once

#include <X11/Xlib.h>

#include <filesystem>
#include <optional>

#include "program.h"

namespace quillomar::e2e {

/// What a person sees of a control.
struct Seen {
    int x = 0, y = 0, width = 0, height = 0;
    std::string text;
};

/// Somebody at the app: finds controls by their names, as their eyes would, and uses mouse and keyboard.
class Person {
 public:
    /// Starts the app, quillomar-watched, on the display that DISPLAY names.
    explicit Person(const std::string& app);
    ~Person();

    /// Where it is; waits until it can be seen.
    std::optional<Seen> see(const std::string& name, Duration patience = 10s);
    /// The names of all that can be seen, for whoever looks for something in vain.
    std::string everything();
    /// All that the app has said so far, each text once.
    std::vector<std::string> texts();
    /// Whether the control shows this text within the time.
    bool reads(const std::string& name, std::string_view text, Duration patience = 10s);
    /// False when it doesn't come into sight.
    bool click(const std::string& name, Duration patience = 10s);
    bool double_click(const std::string& name);
    void click_at(int x, int y, unsigned button = 1);
    void drag(int from_x, int from_y, int to_x, int to_y);
    void turn_wheel(int x, int y, int clicks);

    void type(std::string_view text);
    /// "Return", or keys that are held together: "Control+v".
    void press(const std::string& keys);
    /// In place of what the field holds.
    bool fill(const std::string& name, std::string_view text);

    static void wait(Duration time);
    /// An app that starts together with the window manager may never get its window.
    static void wait_for_window_manager();
    /// With QUILLOMAR_PICTURES=FOLDER: what is on the screen.
    void take_picture(const std::string& name) const;

    Program& app() { return app_; }

 private:
    std::optional<Seen> look(const std::string& name);
    void key(unsigned long symbol, bool down);

    Program app_;
    ::Display* const display_;
};

}  // namespace quillomar::e2e

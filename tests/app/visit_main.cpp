#include <fmt/format.h>

#include "simulated_user.h"

/// quillomar-visit APP: uses the app that tools/run has signed in. Allows others to control this computer,
/// connects to the one in the list, types a line into the program there, and looks at its files. Saves a
/// screenshot of each step in the folder QUILLOMAR_PICTURES, if it is set.
using namespace std::chrono_literals;
using quillomar::e2e::SimulatedUser;

int main(int count, char** arguments) {
    if (count != 2) return 2;
    SimulatedUser ada(arguments[1]);
    const auto fail = [&](const char* what) {
        ada.save_screenshot("failed");
        fmt::print(stderr, "{}; visible controls: {}\n", what, ada.visible_controls());
        return 1;
    };
    constexpr const char* kAllow = "home-allow-remote-control";
    if (!ada.click(kAllow, 30s) || !ada.see(kAllow, 30s))
        return fail("the switch for remote control doesn't work");
    ada.wait(1s);
    ada.save_screenshot("1-home");
    if (!ada.click("device-card-*", 30s)) return fail("no computer in the list");
    const auto picture = ada.see("remote-video", 30s);
    if (!picture) return fail("no video of the other computer");
    ada.click_at(picture->x + picture->width / 4, picture->y + picture->height / 4);
    ada.type("Greetings from afar");
    ada.wait(2s);
    ada.save_screenshot("2-full-screen");
    if (!ada.click("toolbar-show") || !ada.click("toolbar-fullscreen"))
        return fail("the session's toolbar doesn't open");
    ada.wait(2s);
    ada.save_screenshot("3-session");
    if (!ada.see("toolbar-files", 1s)) ada.click("toolbar-show");  // it hides after a few seconds
    if (!ada.click("toolbar-files") || !ada.see("remote-file-*"))
        return fail("no files of the other computer");
    ada.wait(1s);
    ada.save_screenshot("4-files");
    return 0;
}

#include <fmt/format.h>

#include "person.h"

/// quillomar-visit APP: what a person does with the app that tools/run has signed in: they let others control
/// this computer, pick the one in the list, type a line into the program there, and look at its files. With
/// QUILLOMAR_PICTURES=FOLDER each step is saved.
using namespace std::chrono_literals;
using quillomar::e2e::Person;

int main(int count, char** arguments) {
    if (count != 2) return 2;
    Person ada(arguments[1]);
    const auto fail = [&](const char* what) {
        ada.take_picture("failed");
        fmt::print(stderr, "{}; there is: {}\n", what, ada.everything());
        return 1;
    };
    constexpr const char* kAllow = "home-allow-remote-control";
    if (!ada.click(kAllow, 30s) || !ada.see(kAllow, 30s)) return fail("this computer can't be controlled");
    ada.wait(1s);
    ada.take_picture("1-home");
    if (!ada.click("device-card-*", 30s)) return fail("no computer in the list");
    const auto picture = ada.see("remote-video", 30s);
    if (!picture) return fail("no session");
    ada.click_at(picture->x + picture->width / 4, picture->y + picture->height / 4);
    ada.type("Greetings from afar");
    ada.wait(2s);
    ada.take_picture("2-full-screen");
    if (!ada.click("toolbar-show") || !ada.click("toolbar-fullscreen")) return fail("no toolbar");
    ada.wait(2s);
    ada.take_picture("3-session");
    if (!ada.click("toolbar-files") || !ada.see("remote-file-*")) return fail("no files");
    ada.take_picture("4-files");
    return 0;
}

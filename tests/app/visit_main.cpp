#include <fmt/format.h>

#include "person.h"

/// quillomar-visit APP: what a person does with the app that tools/run has signed in: they pick the computer
/// in the list, type a line into the program there, and look around. With QUILLOMAR_PICTURES=FOLDER each step
/// is saved.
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
    if (!ada.click("device-card-*", 30s)) return fail("no computer in the list");
    ada.take_picture("1-home");
    const auto picture = ada.see("remote-video", 30s);
    if (!picture) return fail("no session");
    ada.click_at(picture->x + picture->width / 4, picture->y + picture->height / 4);
    ada.type("Greetings from afar");
    ada.wait(2s);
    ada.take_picture("2-full-screen");
    if (!ada.click("toolbar-show") || !ada.click("toolbar-fullscreen")) return fail("no toolbar");
    ada.wait(2s);
    ada.take_picture("3-session");
    return 0;
}

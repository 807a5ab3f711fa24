#include "app/core/session/remote_input.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "app/core/session/testing/shown_session.h"

namespace quillomar::app::testing {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

constexpr int kA = 0x70004, kShift = 0x700E1, kAlt = 0x700E2;

class RemoteInputTest : public ::testing::Test, protected ShownSession {
 protected:
    /// Returns the events that were sent since the last call, as strings.
    std::vector<std::string> sent() {
        std::vector<std::string> all;
        const auto events = sent_input();
        for (std::size_t i = std::exchange(seen_, events.size()); i < events.size(); ++i) {
            const auto& event = events[i];
            EXPECT_GT(event.client_time_us, 0);
            const std::string place = fmt::format("{},{}", event.x / 65536.0, event.y / 65536.0);
            if (event.kind == bridge::InputEventKind::Keyboard) {
                EXPECT_EQ(event.repeat, event.key_extra_1);
                all.push_back(fmt::format("{}{:x}{} with {}",
                                          event.key_action == bridge::KeyAction::Down ? "+" : "-",
                                          event.hid_usage, event.repeat ? " again" : "", event.modifiers));
            } else if (event.kind == bridge::InputEventKind::Mouse) {
                const char* const actions[] = {"move", "down", "up"};
                all.push_back(fmt::format("{} {} at {}", actions[static_cast<int>(event.pointer_action)],
                                          event.buttons, place));
            } else {
                all.push_back(fmt::format(
                    "{} {},{} at {}",
                    event.scroll_axis == bridge::ScrollAxisDto::Horizontal ? "sideways" : "scroll",
                    event.scroll_dx / 65536.0, event.scroll_dy / 65536.0, place));
            }
        }
        return all;
    }
    /// The widget has 120x100 pixels. The picture is shown at half its size, with a bar on both sides.
    static PointerInView at(int x, int y) { return {{x, y}, {10, 0, 100, 100}}; }

    RemoteInput& input = session.input;

 private:
    std::size_t seen_ = 0;
};

TEST_F(RemoteInputTest, RepeatsAHeldKeyUntilItIsReleased) {
    input.press_key(kA, 16);
    input.press_key(kA, 16);
    input.release_key(kA, 16);
    EXPECT_THAT(sent(), ElementsAre("+70004 with 16", "+70004 again with 16", "-70004 with 16"));
    input.release_key(kA, 0);
    EXPECT_THAT(sent(), IsEmpty()) << "the key was pressed elsewhere";
}

TEST_F(RemoteInputTest, IgnoresButtonsPressedOutsideTheVideo) {
    input.press_button(1, {.pointer = {60, 50}, .picture = {}});
    input.move_pointer({.pointer = {60, 50}, .picture = {}});
    EXPECT_THAT(sent(), IsEmpty()) << "no video frame has arrived yet";
    receive_frame({200, 200});
    input.press_button(1, at(110, 50));
    input.release_button(1, at(60, 50));
    EXPECT_THAT(sent(), IsEmpty()) << "the right edge is outside the video";

    input.move_pointer(at(10, 0));
    input.press_button(1, at(60, 50));
    input.press_button(4, at(61, 50));
    input.release_button(1, at(61, 50));
    input.move_pointer(at(500, 50));
    input.release_button(4, at(500, -3));
    input.move_pointer(at(0, 120));
    EXPECT_THAT(sent(),
                ElementsAre("move 0 at 0,0", "down 1 at 101,101", "down 5 at 103,101", "up 4 at 103,101",
                            "move 4 at 199,101", "up 0 at 199,0", "move 0 at 0,199"));
}

TEST_F(RemoteInputTest, ScrollsAtThePositionOnTheRemoteDisplay) {
    input.scroll({0, 50}, at(60, 50));
    receive_frame({200, 200}, bridge::RemoteDisplayRectDto{100, 50, 1920, 1080});
    input.scroll({0, 0}, at(60, 50));
    EXPECT_THAT(sent(), IsEmpty());
    input.scroll({0, -50}, at(60, 50));
    input.scroll({20.5, 20}, at(110, 100));
    input.scroll({1, 2}, at(0, 0));
    EXPECT_THAT(sent(), ElementsAre("scroll 0,-50 at 1069,595", "sideways 20.5,20 at 2019,1129",
                                    "scroll 1,2 at 100,50"));
}

TEST_F(RemoteInputTest, ReleasesAllKeysAndButtons) {
    receive_frame({200, 200});
    input.press_key(kShift, 1);
    input.press_key(kA, 1);
    input.press_button(2, at(60, 50));
    input.press_button(1, at(60, 50));
    sent();
    input.release_all();
    EXPECT_THAT(sent(), ElementsAre("-70004 with 0", "-700e1 with 0", "up 0 at 101,101"));
    input.release_all();
    input.release_key(kA, 0);
    input.release_button(1, at(60, 50));
    EXPECT_THAT(sent(), IsEmpty());
}

/// As after Alt+Tab.
TEST_F(RemoteInputTest, AReleasedAltDoesntOpenAMenu) {
    input.press_key(kAlt, 4);
    sent();
    input.release_all();
    EXPECT_THAT(sent(), ElementsAre("+70092 with 0", "-70092 with 0", "-700e2 with 0"));
}

TEST_F(RemoteInputTest, NewSessionStartsWithoutHeldKeys) {
    input.press_key(kA, 0);
    sent();
    session.set_session(8);
    input.release_all();
    EXPECT_THAT(sent(), IsEmpty());
    input.press_key(kA, 0);
    EXPECT_THAT(sent(), ElementsAre("+70004 with 0"));
    EXPECT_EQ(std::get<0>(library.calls<call::session_send_input_event>().back()), 8);
}

}  // namespace
}  // namespace quillomar::app::testing

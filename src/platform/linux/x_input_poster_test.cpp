#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <future>

#include "base/utf8.h"
#include "platform/linux/x_input_poster.h"
#include "platform/testing/test_window.h"
#include "platform/testing/virtual_display.h"

namespace quillomar::platform {
namespace {

using ::testing::ElementsAre;
using testing::TestWindow;
using testing::VirtualDisplay;

constexpr std::uint16_t kA = 0, kZ = 6, kQ = 12, kOne = 18, kLeftShift = 56, kRightAlt = 61, kKeypadOne = 83;

class XInput : public ::testing::Test {
 protected:
    void tap(std::uint16_t key, std::uint8_t modifiers = 0) {
        ASSERT_TRUE(input.key(key, true, modifiers));
        ASSERT_TRUE(input.key(key, false, modifiers));
    }
    VirtualDisplay server;
    TestWindow window{640, 480};
    XInputPoster input;
};

TEST_F(XInput, TypesTextInAnyScript) {
    const std::string text =
        "Plain ASCII: {[~|\\@#]}. Ünïcödé, ÇA VA? Съешь ещё этих мягких французских булок, да выпей чаю. 中文输入也要一个字不差地到达，再快也不能丢字。 שלום مرحبا こんにちは 안녕 😀👍🏽🎉 €½";
    auto typed = std::async(std::launch::async, [&] { return window.typed(text.size()); });
    for (std::size_t at = 0; at < text.size();) {
        const auto [character, length] = base::code_point_at(text, at);
        ASSERT_TRUE(input.text(character));
        at += length;
    }
    EXPECT_EQ(typed.get(), text);
}

TEST_F(XInput, RestoresRemappedKeys) {
    const auto meanings = [&] {
        int each = 0;
        KeySym* symbols = XGetKeyboardMapping(window.display(), 8, 248, &each);
        std::vector<KeySym> all(symbols, symbols + 248 * each);
        XFree(symbols);
        all.push_back(static_cast<KeySym>(each));
        return all;
    };
    const auto before = meanings();
    {
        XInputPoster session;
        ASSERT_TRUE(session.text(U'я'));
        EXPECT_EQ(window.typed(2), "я");
        EXPECT_NE(meanings(), before);
    }
    EXPECT_EQ(meanings(), before);
}

TEST_F(XInput, KeysAreTypedWithTheirModifiers) {
    tap(kA);
    tap(kA, KeyModifier::kShift);
    tap(kA, KeyModifier::kCapsLock);
    tap(kOne, KeyModifier::kCapsLock);
    ASSERT_TRUE(input.key(kLeftShift, true, 0));
    tap(kA, KeyModifier::kShift);
    tap(kA);  // uses the key that is held
    ASSERT_TRUE(input.key(kLeftShift, false, 0));
    tap(kKeypadOne, KeyModifier::kNumLock);
    tap(kQ);
    EXPECT_EQ(window.typed(8), "aAA1AA1q");
}

TEST_F(XInput, SupportsNonLetterKeys) {
    constexpr std::uint16_t kBesideShift = 10, kNumLock = 71, kPrint = 105, kScrollLock = 107, kMenu = 110,
                            kPause = 113, kInsert = 114;
    constexpr KeySym symbols[] = {XK_less, XK_Num_Lock, XK_Print, XK_Scroll_Lock,
                                  XK_Menu, XK_Pause,    XK_Insert};
    ASSERT_EQ(std::system("setxkbmap -layout de"), 0);
    for (const std::uint16_t key : {kBesideShift, kNumLock, kPrint, kScrollLock, kMenu, kPause, kInsert}) {
        tap(key);
    }
    std::vector<std::string> expected;
    for (const KeySym symbol : symbols) {
        const std::string key = std::to_string(XKeysymToKeycode(window.display(), symbol));
        expected.insert(expected.end(), {"k+" + key, "k-" + key});
    }
    EXPECT_EQ(window.events(expected.size()), expected);
}

TEST_F(XInput, KeypadTypesDigitsOnlyIfTheControllersNumLockIsOn) {
    constexpr std::uint16_t kNumLock = 71;
    for (int i = 0; i < 2; ++i) {
        tap(kKeypadOne, KeyModifier::kNumLock);
        tap(kKeypadOne);  // End
        tap(kQ);
        tap(kNumLock);  // the host's own Num Lock has no effect
    }
    EXPECT_EQ(window.typed(4), "1q1q");
}

TEST_F(XInput, NumLockCanBeToggled) {
    const auto locked = [&] {
        XkbStateRec state{};
        XkbGetState(window.display(), XkbUseCoreKbd, &state);
        return state.locked_mods;
    };
    constexpr std::uint16_t kNumLock = 71;
    tap(kNumLock, KeyModifier::kCapsLock);
    EXPECT_NE(locked(), 0);
    tap(kNumLock, KeyModifier::kCapsLock);
    EXPECT_EQ(locked(), 0);
}

TEST_F(XInput, KeysFollowTheKeyboardLayout) {
    ASSERT_EQ(std::system("setxkbmap -layout de"), 0);
    tap(kZ);
    ASSERT_TRUE(input.key(kRightAlt, true, KeyModifier::kOption));
    tap(kQ, KeyModifier::kOption);
    ASSERT_TRUE(input.key(kRightAlt, false, 0));
    ASSERT_TRUE(input.text(U'@'));
    ASSERT_TRUE(input.text(U'ß'));
    EXPECT_EQ(window.typed(5), "y@@ß");
}

TEST_F(XInput, KeysFollowTheLayoutOfTheLocalKeyboard) {
    // Device 7 is Xvfb's local keyboard. The simulated keyboard keeps its layout.
    ASSERT_EQ(std::system("setxkbmap -layout de -device 7"), 0);
    tap(kZ);
    EXPECT_EQ(window.typed(1), "y");
}

TEST_F(XInput, KeysWithoutMeaningTypeNothing) {
    constexpr std::uint16_t kBesideRightShift = 94;  // only on some keyboards
    for (char32_t letter = U'а'; letter <= U'я'; ++letter) ASSERT_TRUE(input.text(letter));
    input.key(kBesideRightShift, true, 0);
    input.key(kBesideRightShift, false, 0);
    tap(kA);
    EXPECT_EQ(window.typed(65).substr(64), "a");
}

TEST_F(XInput, KeysWorkAfterAChangeOfTheLayout) {
    constexpr std::uint16_t kSlash = 94;  // only on Brazilian keyboards
    {
        XInputPoster session;
        for (char32_t letter = U'а'; letter <= U'я'; ++letter) ASSERT_TRUE(session.text(letter));
        EXPECT_EQ(window.typed(64).size(), 64u);
        ASSERT_EQ(std::system("setxkbmap -layout br"), 0);
        EXPECT_TRUE(session.key(kSlash, true, 0));
        EXPECT_TRUE(session.key(kSlash, false, 0));
    }
    tap(kSlash);
    EXPECT_EQ(window.typed(66).substr(64), "//");
}

TEST_F(XInput, HeldKeyRepeatsOnlyOnRequest) {
    for (int i = 0; i < 3; ++i) ASSERT_TRUE(input.key(kA, true, 0));
    std::this_thread::sleep_for(800ms);
    ASSERT_TRUE(input.key(kA, false, 0));
    tap(kQ);
    EXPECT_EQ(window.typed(4), "aaaq");
}

TEST_F(XInput, ClicksAndDragsAtTheGivenPosition) {
    ASSERT_TRUE(input.pointer(PointerEvent::LeftDown, 10, 20));
    ASSERT_TRUE(input.pointer(PointerEvent::LeftDragged, 300, 200));
    ASSERT_TRUE(input.pointer(PointerEvent::LeftUp, 301, 201));
    ASSERT_TRUE(input.pointer(PointerEvent::RightDown, 301, 201));
    ASSERT_TRUE(input.pointer(PointerEvent::RightUp, 301, 201));
    ASSERT_TRUE(input.pointer(PointerEvent::MiddleDown, 301, 201));
    ASSERT_TRUE(input.pointer(PointerEvent::MiddleUp, 301, 201));
    EXPECT_THAT(window.events(6), ElementsAre("+1", "-1", "+3", "-3", "+2", "-2"));
    EXPECT_EQ(std::pair(window.pointer_x(), window.pointer_y()), std::pair(301, 201));
}

TEST_F(XInput, ScrollsByWholeWheelClicks) {
    ASSERT_TRUE(input.pointer(PointerEvent::Moved, 10, 10));
    for (const std::int32_t pixels : {-20, -20, -20, 49, 1, 0}) ASSERT_TRUE(input.wheel(pixels, 0));
    ASSERT_TRUE(input.wheel(0, 100));
    ASSERT_TRUE(input.wheel(0, -50));
    EXPECT_THAT(window.events(10), ElementsAre("+5", "-5", "+4", "-4", "+7", "-7", "+7", "-7", "+6", "-6"));
}

TEST(XInputPoster, ReconnectsToTheServer) {
    VirtualDisplay server;
    XInputPoster input;
    EXPECT_TRUE(input.permitted());
    EXPECT_TRUE(input.text(U'中'));
    server.end();
    EXPECT_FALSE(input.key(kA, true, 0));
    EXPECT_FALSE(input.permitted());
    VirtualDisplay next;
    EXPECT_TRUE(input.permitted());
    EXPECT_TRUE(input.key(kA, true, 0));
}

TEST(XInputPoster, CanBeCreatedConcurrently) {
    VirtualDisplay server;
    std::vector<std::future<bool>> sessions;
    sessions.reserve(4);
    for (int i = 0; i < 4; ++i) {
        sessions.push_back(std::async(std::launch::async, [] {
            bool permitted = true;
            for (int session = 0; session < 100; ++session) permitted &= XInputPoster().permitted();
            return permitted;
        }));
    }
    for (auto& session : sessions) EXPECT_TRUE(session.get());
}

}  // namespace
}  // namespace quillomar::platform

/*
 * Drives a host and a remote controller against each other and checks both directions. For
 * pictures, a test draws into an X window and measures how far the controller's view differs from
 * the screen, with kSharp as the usual limit; the first test shows that the measure rejects
 * damaged frames. For input, a test sends commands to the controller and reads which events or
 * text reached the window. Each session test asserts connect_result first, because its other
 * checks need a connection.
 */
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <linux/input-event-codes.h>

#include <csignal>
#include <thread>

#include "codec/testing/desktop_scene.h"
#include "fixture.h"

namespace quillomar::e2e {
namespace {

using ::testing::ElementsAre;

/// Returns a picture with text, and with soft and strong colours.
Picture colourful_screen(std::uint32_t width, std::uint32_t height) {
    Picture picture{width, height,
                    *testing::DesktopScene(width, height, testing::Activity::Still).next().pixels};
    constexpr std::uint32_t kColours[] = {0xFF0000, 0x00FF00, 0x0000FF, 0xFFFF00, 0xFF00FF, 0x808080};
    // Paints six squares of 80 pixels along the bottom edge. The picture must be at least 480
    // wide, or x runs on into the next row, and at least 80 high, or the unsigned subtraction
    // wraps and nothing is painted. The shift picks bytes from the lowest up, blue first: 0xFF0000
    // gives 0, 0, 255.
    for (std::uint32_t y = height - 80; y < height; ++y) {
        for (std::uint32_t x = 0; x < std::size(kColours) * 80; ++x) {
            for (int i = 0; i < 3; ++i)
                picture.bgra[4 * (y * width + x) + i] = static_cast<std::uint8_t>(kColours[x / 80] >> 8 * i);
        }
    }
    return picture;
}

TEST(WorstDifference, DistinguishesWrongFramesFromCompressedOnes) {
    const Picture good = colourful_screen(640, 480);
    Picture shifted = good;
    // Moves the picture down by a single row of 4 * 640 bytes, with the last row wrapping to the
    // top, so even this small an offset must count as wrong.
    std::rotate(shifted.bgra.begin(), shifted.bgra.end() - 4 * 640, shifted.bgra.end());
    EXPECT_GT(worst_difference(good, shifted), 5 * kSharp);

    // The colours of a video that is encoded for standard definition, but decoded for high definition.
    Picture wrong_matrix = good;
    for (std::size_t i = 0; i < good.bgra.size(); i += 4) {
        const double b = good.bgra[i], g = good.bgra[i + 1], r = good.bgra[i + 2];
        // Pure red (255, 0, 0) gives y = 76.2, cb = -43.0 and cr = 127.5, which decode to red 277,
        // green 24.6 and blue -3.6. After clamping, that is (255, 24, 0). Without the clamp,
        // converting such values to a byte would be undefined.
        const double y = 0.299 * r + 0.587 * g + 0.114 * b;
        const double cb = (b - y) / 1.772, cr = (r - y) / 1.402;
        const double wrong[] = {y + 1.8556 * cb, y - 0.1873 * cb - 0.4681 * cr, y + 1.5748 * cr};
        for (std::size_t colour = 0; colour < 3; ++colour)
            wrong_matrix.bgra[i + colour] = static_cast<std::uint8_t>(std::clamp(wrong[colour], 0.0, 255.0));
    }
    EXPECT_GT(worst_difference(good, wrong_matrix), 5 * kSharp);
}

class SessionTest : public HostTest {
 protected:
    // Connects while the fixture is being constructed, before the test body. Whatever this reads
    // from HostTest must be set by that class's constructor, since SetUp() runs later.
    RemoteControl controller{host_id, address, key(1)};
};

TEST_F(SessionTest, ShowsTheScreenWithThePointer) {
    ASSERT_EQ(controller.connect_result, "ok");
    show(window->display(), window->window(), colourful_screen(kWidth, kHeight));
    EXPECT_EQ(controller.execute("move 100 200"), "ok");
    EXPECT_LE(difference_from_screen(controller), kSharp);
}

TEST_F(SessionTest, InputTypedBeforeDisconnectingArrives) {
    ASSERT_EQ(controller.connect_result, "ok");
    std::string text;
    // Each piece is ten characters long, so 1000 characters are on their way when finish() follows
    // directly.
    for (int line = 1; line <= 100; ++line) text += fmt::format("Line {:3}. ", line);
    ASSERT_EQ(controller.execute("text " + text), "ok");
    controller.finish();
    EXPECT_EQ(window->typed(text.size()), text);
}

TEST_F(SessionTest, ShowsMovementOnTheScreen) {
    ASSERT_EQ(controller.connect_result, "ok");
    Display* display = window->display();
    show(display, window->window(), colourful_screen(kWidth, kHeight));
    const Window small = XCreateSimpleWindow(display, window->window(), 0, 0, 150, 90, 2, 0x404040, 0xC0C0C0);
    XMapWindow(display, small);
    GC pen = XCreateGC(display, window->window(), 0, nullptr);
    for (int i = 0; i < 60; ++i) {
        XCopyArea(display, window->window(), window->window(), pen, 20, 46, 300, 300, 20, 40);  // scrolls
        XMoveWindow(display, small, 4 * i, 2 * i);
        if (i % 10 == 0) controller.execute(fmt::format("move {} {}", 50 + 3 * i, 30 + 3 * i));
        // Makes the X server carry out each step before the pause. Otherwise requests could gather
        // in Xlib's buffer and reach the screen in one go, without visible movement.
        XSync(display, False);
        std::this_thread::sleep_for(7ms);
    }
    XFreeGC(display, pen);
    // Compares only after the movement has ended, so anything left behind by an earlier step
    // counts as a difference.
    EXPECT_LE(difference_from_screen(controller), kSharp);
}

TEST_F(SessionTest, StartsWithASingleKeyframe) {
    ASSERT_EQ(controller.connect_result, "ok");
    show(window->display(), window->window(), colourful_screen(kWidth, kHeight));
    EXPECT_LE(difference_from_screen(controller), kSharp);
    const std::string output = host->transcript();
    std::size_t keyframes = 0;
    // The increment resumes the search one character after the last match; without it, the same
    // match would be found forever.
    for (std::size_t at = 0; (at = output.find("keyframe queued", at)) != std::string::npos; ++at)
        ++keyframes;
    EXPECT_EQ(keyframes, 1U) << output;
    EXPECT_NE(output.find("session start: H264"), std::string::npos) << "the controller's preferred codec";
}

TEST_F(SessionTest, ShowsTheScreenInEveryCodec) {
    // VP8's finest quantizer occasionally leaves a difference of 8.5 in a block.
    constexpr double kSharpForVp8 = 10;
    ASSERT_EQ(controller.connect_result, "ok");
    show(window->display(), window->window(), colourful_screen(kWidth, kHeight));
    for (const char* codec : {"h264", "h265", "vp8", "vp9"}) {
        EXPECT_EQ(controller.execute(std::string("codec ") + codec), "ok");
        const double sharp = codec == std::string_view("vp8") ? kSharpForVp8 : kSharp;
        EXPECT_LE(difference_from_screen(controller, sharp), sharp) << codec;
    }
}

TEST_F(SessionTest, SendsKeyboardAndPointerInput) {
    ASSERT_EQ(controller.connect_result, "ok");
    controller.execute("move 300 200");
    controller.execute("button 1");
    controller.execute("move 310 220");
    controller.execute("button 0");
    controller.execute("button 2");
    controller.execute("button 0");
    controller.execute("wheel 0 -50");
    controller.execute("button 8");  // back and forward
    controller.execute("button 16");
    controller.execute("button 0");
    // The number after "button" is the set of all held buttons as bits, so going from 8 to 16
    // releases one and presses the other. X numbers them differently: bit 2 is its button 3, and
    // turning the wheel is a click of button 4.
    EXPECT_THAT(window->events(10), ElementsAre("+1", "-1", "+3", "-3", "+4", "-4", "+8", "-8", "+9", "-9"));
    EXPECT_EQ(std::pair(window->pointer_x(), window->pointer_y()), std::pair(310, 220));

    const std::string text = "Grüße, Ωμέγα, Привет, שלום, 你好, 😀!";
    controller.execute("text " + text);
    EXPECT_EQ(window->typed(text.size()), text);

    controller.execute("down Shift");
    controller.execute("press q");
    controller.execute("up Shift");
    controller.execute("press 7");
    // typed() counts bytes of UTF-8 and starts from the beginning again, so the earlier text is
    // expected too. Shift applies to q but is up before 7.
    EXPECT_EQ(window->typed(text.size() + 2), text + "Q7");
}

TEST_F(SessionTest, ReleasesKeysAndButtonsWhileTheControllerIsSilent) {
    ASSERT_EQ(controller.connect_result, "ok");
    controller.execute("down q");
    controller.execute("button 1");
    EXPECT_THAT(window->events(2), ElementsAre("k+24", "+1"));
    ::kill(controller.id(), SIGSTOP);  // for the host, this looks like a crash
    // A stopped process keeps its sockets open, so the host gets no sign of a disconnect and must
    // act on the silence alone. events() continues after those already returned, so the next call
    // sees just the releases.
    const Instant silent_since = base::monotonic_now();
    EXPECT_THAT(window->events(2), ElementsAre("k-24", "-1"));
    EXPECT_LT(base::monotonic_now() - silent_since, 10s);
    ::kill(controller.id(), SIGCONT);
    // No "up q" came in between, yet the key must go down again after the host released it.
    controller.execute("down q");
    EXPECT_THAT(window->events(1), ElementsAre("k+24")) << "the user still holds the key";
}

TEST_F(SessionTest, SupportsKeysThatOnlySomeKeyboardsHave) {
    ASSERT_EQ(controller.connect_result, "ok");
    const std::pair<const char*, int> keys[] = {
        {"0x7F", KEY_MUTE},     {"0x80", KEY_VOLUMEUP}, {"0x81", KEY_VOLUMEDOWN},       {"0x67", KEY_KPEQUAL},
        {"0x85", KEY_KPCOMMA},  {"0x87", KEY_RO},       {"0x88", KEY_KATAKANAHIRAGANA}, {"0x89", KEY_YEN},
        {"0x8A", KEY_HENKAN},   {"0x8B", KEY_MUHENKAN}, {"0x90", KEY_HANGEUL},          {"0x91", KEY_HANJA},
        {"0x92", KEY_KATAKANA}, {"0x93", KEY_HIRAGANA}};
    std::vector<std::string> expected;
    for (const auto& [usage, kernel_code] : keys) {
        controller.execute(std::string("press ") + usage);
        // KEY_MUTE is 113, for example, so its press is expected as "k+121" and "k-121".
        const std::string key = std::to_string(kernel_code + 8);  // X's number of the key
        expected.insert(expected.end(), {"k+" + key, "k-" + key});
    }
    EXPECT_EQ(window->events(expected.size()), expected);
}

}  // namespace
}  // namespace quillomar::e2e

#include "platform/linux/gnome_desktop.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "base/crc32c.h"
#include "base/testing/eventually.h"
#include "platform/linux/x_connection.h"
#include "platform/testing/gnome_desktop.h"
#include "platform/testing/test_window.h"

#include <X11/extensions/XInput2.h>  // after GoogleTest, because of its macros

namespace quillomar::platform {
namespace {

using testing::TestWindow;

constexpr std::uint16_t kA = 0;  ///< key code

/// Returns true if GNOME's X server has the simulated mouse and keyboard. Its programs receive no input
/// before.
bool has_input_devices() {
    const XConnection server = XConnection::open().value();
    int count = 0;
    XIDeviceInfo* const devices = XIQueryDevice(server.get(), XIAllDevices, &count);
    const auto exists = [&](std::string_view name) {
        return std::any_of(devices, devices + count, [&](const XIDeviceInfo& device) {
            return std::string_view(device.name).starts_with(name);
        });
    };
    const bool complete = exists("xwayland-pointer") && exists("xwayland-keyboard");
    XIFreeDeviceInfo(devices);
    return complete;
}

/// Captures a desktop of 640x480 pixels.
class GnomeDesktopTest : public ::testing::Test {
 protected:
    void SetUp() override {
        receive_until([] { return true; });
        ASSERT_TRUE(testing::eventually("mouse and keyboard", has_input_devices));
    }

    std::unique_ptr<ScreenCapture> start_capture() {
        const std::uint32_t display = desktop.screens->displays().value().at(0).number;
        return desktop.screens->capture(display, {.frame_rate = 60, .include_cursor = false}).value();
    }
    /// Receives frames until `done` returns true.
    template <typename Done>
    void receive_until(Done&& done) {
        const Instant deadline = base::monotonic_now() + testing::kTimeout;
        while (!frame.pixels || !done()) {
            auto next = capture->next_frame(deadline).value();
            ASSERT_LT(base::monotonic_now(), deadline);
            if (next) frame = *std::move(next);
        }
    }
    /// Returns the pixel as 0xRRGGBB.
    std::uint32_t pixel(std::size_t x, std::size_t y) const {
        const std::uint8_t* bgra = &frame.pixels->at(4 * (y * frame.width + x));
        return static_cast<std::uint32_t>(bgra[2] << 16 | bgra[1] << 8 | bgra[0]);
    }
    void press(std::uint8_t modifiers) {
        EXPECT_TRUE(desktop.input->key(kA, true, modifiers));
        EXPECT_TRUE(desktop.input->key(kA, false, modifiers));
    }

    testing::GnomeDesktop gnome;
    Desktop desktop = own_desktop();
    std::unique_ptr<ScreenCapture> capture = start_capture();
    CapturedFrame frame;
};

/// Turns off all other displays.
void use_display(const char* connector, std::uint32_t rotation) {
    Bus bus = Bus::session().value();
    constexpr BusObject kConfig{"org.gnome.Mutter.DisplayConfig", "/org/gnome/Mutter/DisplayConfig",
                                "org.gnome.Mutter.DisplayConfig"};
    const BusMessage state = bus.call(kConfig, "GetCurrentState", Bus::Start::No, 5s, "").value();
    std::uint32_t serial = 0;
    sd_bus_message_read(state.get(), "u", &serial);
    constexpr std::uint32_t kTemporarily = 1;
    const auto applied =
        bus.call(kConfig, "ApplyMonitorsConfig", Bus::Start::No, 5s, "uua(iiduba(ssa{sv}))a{sv}", serial,
                 kTemporarily, 1, 0, 0, 1.0, rotation, 1, 1, connector, "640x480@60.000", 0, 0);
    ASSERT_TRUE(applied) << applied.error().reason;
}

TEST_F(GnomeDesktopTest, CapturesTheScreenAndThenOnlyChanges) {
    TestWindow window(640, 480);
    window.fill(0, 0, 640, 480, 0x102030);
    receive_until([&] { return pixel(320, 240) == 0x102030; });
    EXPECT_EQ(std::pair(frame.width, frame.height), std::pair(640u, 480u));
    window.fill(200, 300, 20, 5, 0xFF8001);
    receive_until([&] { return pixel(219, 304) == 0xFF8001; });
    ASSERT_TRUE(frame.dirty_rects);
    EXPECT_TRUE(contains(bounding_rect(*frame.dirty_rects), {200, 300, 20, 5}));
    EXPECT_LT(bounding_rect(*frame.dirty_rects).height, 480u) << "the rest hasn't changed";
}

TEST_F(GnomeDesktopTest, ProgramsReceiveTheMouse) {
    TestWindow window(640, 480);
    window.fill(0, 0, 640, 480, 0x102030);
    receive_until([&] { return pixel(320, 240) == 0x102030; });
    // GNOME's X server can lose a click that immediately follows the first movement into a window.
    EXPECT_TRUE(desktop.input->pointer(PointerEvent::Moved, 290, 190));
    EXPECT_TRUE(window.receives_pointer(290, 190));
    EXPECT_TRUE(desktop.input->pointer(PointerEvent::LeftDown, 300, 200));
    EXPECT_TRUE(desktop.input->pointer(PointerEvent::LeftUp, 310, 210));
    EXPECT_EQ(window.events(2), (std::vector<std::string>{"+1", "-1"}));
    EXPECT_EQ(std::pair(window.pointer_x(), window.pointer_y()), std::pair(310, 210));
    EXPECT_TRUE(desktop.input->wheel(-50, 0));
    EXPECT_EQ(window.events(2), (std::vector<std::string>{"+5", "-5"}));
}

TEST_F(GnomeDesktopTest, ProgramsReceiveTheKeyboard) {
    TestWindow editor(200, 100, true);
    for (const std::uint8_t modifiers : {std::uint8_t{0}, KeyModifier::kCapsLock, std::uint8_t{0}})
        press(modifiers);
    EXPECT_TRUE(desktop.input->text(U'+'));
    EXPECT_EQ(editor.typed(4), "aAa+");
    press(KeyModifier::kShift);
    press(0);
    EXPECT_EQ(editor.typed(6), "aAa+Aa") << "the modifier was pressed before the session";
}

TEST_F(GnomeDesktopTest, SessionContinuesWhenTheDisplayIsRotated) {
    TestWindow editor(200, 100, true);
    EXPECT_TRUE(desktop.input->key(kA, true, 0));
    EXPECT_EQ(editor.typed(1).front(), 'a');
    constexpr std::uint32_t kBy90Degrees = 1;
    use_display("Meta-0", kBy90Degrees);
    receive_until([&] { return frame.width == 480 && frame.height == 640; });
    EXPECT_TRUE(desktop.input->pointer(PointerEvent::Moved, 100, 600));
    // GNOME has released the key. The controller sends it again, because the user still holds it.
    const std::size_t typed = editor.typed(0).size();
    EXPECT_TRUE(desktop.input->key(kA, true, 0));
    EXPECT_GT(editor.typed(typed + 1).size(), typed);
}

TEST_F(GnomeDesktopTest, SessionContinuesWhenPipewireIsRestarted) {
    receive_until([] { return true; });
    gnome.restart_pipewire();
    frame = {};
    receive_until([] { return true; });
}

TEST_F(GnomeDesktopTest, ReplacedCapturesUseNoResourcesOfTheDesktop) {
    constexpr int kCaptures = 12, kFilesPerRecording = 20;
    const std::ptrdiff_t before = gnome.open_files();
    for (int i = 0; i < kCaptures; ++i) {
        auto next = start_capture();
        EXPECT_TRUE(next->next_frame(base::monotonic_now() + testing::kTimeout).value());
        capture = std::move(next);
    }
    EXPECT_LT(gnome.open_files(), before + kFilesPerRecording * kCaptures / 2);
}

TEST_F(GnomeDesktopTest, BusyGnomeBlocksOnlyTheCapture) {
    const auto before = desktop.screens->displays();
    constexpr std::uint32_t kBy90Degrees = 1;
    use_display("Meta-0", kBy90Degrees);
    gnome.signal(SIGSTOP);
    std::jthread capturing([&] { (void)capture->next_frame(base::monotonic_now() + 1s); });
    std::this_thread::sleep_for(200ms);  // until the capture waits for GNOME
    const Instant start = base::monotonic_now();
    const auto displays = desktop.screens->displays();
    (void)desktop.input->key(kA, true, 0);
    (void)desktop.input->pointer(PointerEvent::Moved, 10, 10);
    EXPECT_LT(base::monotonic_now() - start, 1s);
    EXPECT_TRUE(displays && displays == before) << "the new ones aren't known yet";
    gnome.signal(SIGCONT);
    EXPECT_TRUE(testing::eventually("the rotated display",
                                    [&] { return desktop.screens->displays().value() != *before; }));
}

TEST_F(GnomeDesktopTest, CaptureEndsWhenTheUserLogsOut) {
    gnome.end();
    std::expected<std::optional<CapturedFrame>, CaptureError> last;
    while (last) last = capture->next_frame(base::monotonic_now() + testing::kTimeout);
    EXPECT_TRUE(std::holds_alternative<capture_error::DeviceUnavailable>(last.error()));
    EXPECT_FALSE(desktop.screens->displays());
}

/// A desktop with two displays side by side.
class GnomeDisplaysTest : public ::testing::Test {
 protected:
    /// Returns a capture that has received its first frame.
    std::unique_ptr<ScreenCapture> capture(std::uint32_t display) {
        auto capture = desktop.screens->capture(display, {.frame_rate = 60, .include_cursor = false}).value();
        EXPECT_TRUE(next_frame(*capture).value());
        return capture;
    }
    static std::expected<std::optional<CapturedFrame>, CaptureError> next_frame(ScreenCapture& from) {
        return from.next_frame(base::monotonic_now() + testing::kTimeout);
    }
    static std::uint32_t number(std::string_view connector) { return base::crc32c(bytes_of(connector)); }

    const testing::GnomeDesktop gnome{"640x480", 2};
    const Desktop desktop = own_desktop();
};

TEST_F(GnomeDisplaysTest, CapturedDisplayCanBeTurnedOff) {
    const auto first = capture(number("Meta-0"));
    use_display("Meta-1", 0);
    while (next_frame(*first)) {
    }
    capture(number("Meta-1"));  // GNOME still runs
}

TEST_F(GnomeDisplaysTest, OtherDisplayCanBeTurnedOffAfterACaptureWasReplaced) {
    const std::vector<Display> displays = desktop.screens->displays().value();
    const char* const left =
        std::ranges::find(displays, 0, &Display::x)->number == number("Meta-0") ? "Meta-0" : "Meta-1";
    auto first = capture(number(left));
    auto second = capture(number(left));
    first.reset();
    TestWindow window(640, 480);
    for (std::uint32_t colour = 0; colour < 20;
         ++colour) {  // until GNOME has noticed the end of the first one
        window.fill(0, 0, 640, 480, colour);
        EXPECT_TRUE(next_frame(*second));
    }
    use_display(left, 0);
    second.reset();
    window.fill(0, 0, 640, 480, 0x102030);
    capture(number(left));  // GNOME still runs
}

TEST(GnomeSession, DoesntWaitForADisplayThatWasTurnedOffAtThatMoment) {
    const testing::MessageBus bus;
    const testing::BusProgram gnome(
        {"org.gnome.Mutter.DisplayConfig", "org.gnome.Mutter.RemoteDesktop", "org.gnome.Mutter.ScreenCast"},
        [](sd_bus_message* call) {
            const std::string_view method = sd_bus_message_get_member(call);
            if (method == "GetCurrentState") {
                return sd_bus_reply_method_return(
                    call, "ua((ssss)a(siiddada{sv})a{sv})a(iiduba(ssss)a{sv})a{sv}", 1, 1, "Meta-0", "", "",
                    "", 1, "", 640, 480, 60.0, 1.0, 0, 1, "is-current", "b", 1, 0, 1, 0, 0, 1.0, 0, 1, 1,
                    "Meta-0", "", "", "", 0, 0);
            }
            if (method == "CreateSession") return sd_bus_reply_method_return(call, "o", "/session");
            if (method == "GetAll") return sd_bus_reply_method_return(call, "a{sv}", 0);
            if (method == "RecordMonitor")
                return sd_bus_reply_method_errorf(call, SD_BUS_ERROR_FAILED, "Unknown monitor");
            return sd_bus_reply_method_return(call, "");
        });
    const Instant start = base::monotonic_now();
    EXPECT_FALSE(GnomeSession::start(base::crc32c(bytes_of(std::string_view("Meta-0"))), 60));
    EXPECT_LT(base::monotonic_now() - start, 3s);
}

/// Turns GNOME's automatic screen lock on or off until it is destroyed.
class AutomaticLock {
 public:
    explicit AutomaticLock(bool on) {
        const std::filesystem::path settings = folder_ / "glib-2.0/settings";
        std::filesystem::create_directories(settings);
        std::ofstream(settings / "keyfile")
            << "[org/gnome/desktop/screensaver]\nlock-enabled=" << std::boolalpha << on;
        environment_.set("XDG_CONFIG_HOME", folder_.path().string());
        environment_.set("GSETTINGS_BACKEND", "keyfile");
    }

 private:
    testing::TemporaryFolder folder_;
    testing::ScopedEnvironment environment_;
};

TEST(GnomeScreen, IsOnlyShownAgainIfItIsCertainlyNotLocked) {
    const testing::MessageBus bus;
    struct {
        const char* description;
        std::uint32_t blank_seconds, idle_seconds;
        bool locks_automatically;
        std::optional<bool> locked;
        bool shown;
    } cases[] = {{"blank", 60, 360, false, false, true},
                 {"not blank", 0, 360, false, false, false},
                 {"locked by the user, which wasn't reported", 60, 60, false, false, false},
                 {"may be locked at this moment", 60, 360, true, false, false},
                 {"locked by a program", 60, 360, false, true, false},
                 {"no login manager", 60, 360, false, std::nullopt, false}};
    for (const auto& each : cases) {
        base::Guarded<bool> ended;
        const AutomaticLock automatic_lock(each.locks_automatically);
        std::optional<testing::LoginManager> login_manager;
        if (each.locked) login_manager.emplace(*each.locked);
        const testing::BusProgram gnome(
            {"org.gnome.Shell.ScreenShield", "org.gnome.Mutter.IdleMonitor"}, [&](sd_bus_message* call) {
                if (sd_bus_message_is_method_call(call, nullptr, "GetActiveTime"))
                    return sd_bus_reply_method_return(call, "u", each.blank_seconds);
                if (sd_bus_message_is_method_call(call, nullptr, "GetIdletime"))
                    return sd_bus_reply_method_return(call, "t", std::uint64_t{1000} * each.idle_seconds);
                ended.set(sd_bus_message_is_method_call(call, nullptr, "SetActive"));
                return sd_bus_reply_method_return(call, "");
            });
        end_blank_gnome_screen();
        EXPECT_EQ(ended.get(), each.shown) << each.description;
    }
}

}  // namespace
}  // namespace quillomar::platform

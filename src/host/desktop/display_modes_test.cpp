#include "host/desktop/display_modes.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <fstream>

#include "base/files.h"
#include "base/testing/temporary_folder.h"
#include "host/desktop/mock_backend.h"
#include "host/desktop/supported_resolutions.h"
#include "platform/testing/fake_display_modes.h"

namespace quillomar::host {
namespace {

using platform::DisplayMode;
using protocol::SetDisplayResolutionBody;

constexpr std::uint32_t kLaptop = 7, kMonitor = 8;

DisplayMode plain(std::uint32_t width, std::uint32_t height, std::uint32_t refresh = 60) {
    return {width, height, width, height, refresh};
}
DisplayMode hidpi(std::uint32_t width, std::uint32_t height) {
    return {width, height, 2 * width, 2 * height, 60};
}

struct DisplayModesTest : ::testing::Test {
    testing::TemporaryFolder folder;
    const std::filesystem::path file = folder / "state" / "display_modes.json";
    std::shared_ptr<testing::FakeDisplayModes> desk = std::make_shared<testing::FakeDisplayModes>();
    std::shared_ptr<DisplayModeSwitch> modes = std::make_shared<DisplayModeSwitch>(desk, file);
    MockBackend backend{MockBackend::State{
        .displays = {{.id = {"7"}, .name = ""}, {.id = {"8"}, .name = ""}, {.id = {"tv"}, .name = ""}},
        .audio_inputs = {},
        .granted = {}}};

    DisplayModesTest() {
        desk->displays.set(
            {{kLaptop, {{hidpi(1440, 900), plain(1440, 900), plain(1024, 768), hidpi(1280, 800)}}},
             {kMonitor, {{plain(1920, 1080), plain(1280, 720, 50), plain(1280, 720)}}}});
    }

    std::string ask(SessionDisplayModes& session, std::uint8_t display, std::uint16_t width,
                    std::uint16_t height, std::uint8_t flags = 0) {
        const auto size = session.apply(backend, {display, width, height, flags, 0});
        return size ? fmt::format("{}x{}", size->width, size->height) : size.error();
    }
    std::string stored() const { return base::read_text_file(file, 1000).value_or("none"); }
};

TEST_F(DisplayModesTest, AreRestoredWhenTheLastSessionEnds) {
    std::optional<SessionDisplayModes> first(modes), second(modes);
    EXPECT_EQ(ask(*first, 0, 1024, 768), "1024x768");
    EXPECT_EQ(
        stored(),
        "{\n  \"7\": {\n    \"width\": 1440,\n    \"height\": 900,\n    \"prefer_hidpi\": true\n  }\n}");
    EXPECT_EQ(ask(*second, 0, 1440, 900), "1440x900");
    EXPECT_EQ(ask(*second, 1, 1280, 720), "1280x720");
    EXPECT_EQ(desk->current(kMonitor), plain(1280, 720)) << "keeps the refresh rate";

    first.reset();
    EXPECT_EQ(desk->current(kLaptop), plain(1440, 900));
    second->restore("on teardown");
    EXPECT_EQ(desk->current(kLaptop), hidpi(1440, 900));
    EXPECT_EQ(desk->current(kMonitor), plain(1920, 1080));
    EXPECT_EQ(stored(), "none");
}

TEST_F(DisplayModesTest, CanBeResetDuringASession) {
    SessionDisplayModes session(modes);
    constexpr auto kReset = SetDisplayResolutionBody::kReset;
    EXPECT_EQ(ask(session, 0, 0, 0, kReset), "no original display mode backup for display 7");
    EXPECT_EQ(ask(session, 0, 1280, 800, SetDisplayResolutionBody::kPreferHidpi), "2560x1600");
    EXPECT_EQ(ask(session, 0, 0, 0, kReset), "2880x1800");
    EXPECT_EQ(stored(), "none");
    EXPECT_EQ(ask(session, 0, 1024, 768, SetDisplayResolutionBody::kPreferHidpi), "1024x768");
}

TEST_F(DisplayModesTest, ReportWhyAChangeFailed) {
    SessionDisplayModes session(modes);
    EXPECT_EQ(
        ask(session, 0, 1280, 800),
        "set display mode: CapabilityUnsupported { what: \"requested macOS display mode without HiDPI (1:1 "
        "pixels)\" }");
    EXPECT_EQ(ask(session, 0, 640, 480, SetDisplayResolutionBody::kPreferHidpi),
              "set display mode: CapabilityUnsupported { what: \"requested macOS display mode\" }");
    EXPECT_EQ(ask(session, 2, 1024, 768), "macOS display id is not numeric: tv");
    EXPECT_EQ(ask(session, 3, 1024, 768), "display index 3 out of range");
    desk->displays.change([](auto& displays) { displays.erase(kMonitor); });
    EXPECT_EQ(
        ask(session, 1, 1280, 720),
        "backup current display mode: DeviceUnavailable { detail: \"display 8 has no current CoreGraphics "
        "display mode\" }");
    std::filesystem::remove_all(file.parent_path());
    std::ofstream(file.parent_path()) << "blocks the folder";
    EXPECT_EQ(ask(session, 0, 1024, 768), "create display mode state dir: File exists (os error 17)");
    EXPECT_EQ(desk->current(kLaptop), hidpi(1440, 900)) << "doesn't switch if the old mode can't be stored";
}

TEST_F(DisplayModesTest, AreRestoredAfterACrash) {
    {
        SessionDisplayModes session(modes);
        ask(session, 0, 1024, 768);
        ask(session, 1, 1280, 720);
        std::filesystem::copy_file(file, folder / "left behind");
    }
    desk->displays.change([](auto& displays) {
        displays[kLaptop].current = displays[kMonitor].current = 2;
        displays[kMonitor].stuck = true;
    });
    std::filesystem::rename(folder / "left behind", file);

    const auto restarted = std::make_shared<DisplayModeSwitch>(desk, file);
    ::testing::internal::CaptureStderr();
    restarted->restore_display_modes_from_disk();
    EXPECT_EQ(
        ::testing::internal::GetCapturedStderr(),
        "[native-resolution] startup restore from disk failed: restore display modes completed with 1 "
        "error(s): display 8: OsError { code: -1, detail: \"CGConfigureDisplayWithDisplayMode failed for "
        "display 8\" }\n");
    EXPECT_EQ(desk->current(kLaptop), hidpi(1440, 900));

    desk->displays.change([](auto& displays) { displays[kMonitor].stuck = false; });
    {
        SessionDisplayModes later(restarted);
        ask(later, 0, 1024, 768);
    }
    EXPECT_EQ(desk->current(kMonitor), plain(1920, 1080)) << "retried at the end of the next session";
    EXPECT_EQ(stored(), "none");
}

TEST_F(DisplayModesTest, IgnoreADamagedFile) {
    std::filesystem::create_directory(file.parent_path());
    const auto restore = [&](const char* text) {
        std::ofstream(file) << text;
        ::testing::internal::CaptureStderr();
        DisplayModeSwitch(desk, file).restore_display_modes_from_disk();
        return ::testing::internal::GetCapturedStderr();
    };
    for (const char* text : {"", " \n", "{}"}) EXPECT_EQ(restore(text), "");
    const std::string failed =
        "[native-resolution] startup restore from disk failed: parse display mode state: ";
    EXPECT_EQ(restore(R"({"7":{"width":1,"height":2}})"),
              failed + "missing field `prefer_hidpi` at line 1 column 27\n");
    EXPECT_EQ(restore(R"({"tv":[1,2,true]})"), failed + "no display has the id \"tv\"\n");
}

TEST_F(DisplayModesTest, AreListedForTheController) {
    SessionDisplayModes session(modes);
    ask(session, 0, 1024, 768);
    const auto body = modes->supported_resolutions(backend, 0, 9);
    ASSERT_TRUE(body);
    using Body = protocol::SupportedResolutionsBody;
    EXPECT_EQ(
        body->modes,
        (std::vector<Body::Mode>{
            {1024, 768, 60, false}, {1280, 800, 60, true}, {1440, 900, 60, true}, {1440, 900, 60, false}}));
    EXPECT_EQ(std::pair(body->original_width, body->current_width),
              std::pair(std::uint16_t{1440}, std::uint16_t{1024}));
    ASSERT_TRUE(body->pixels);
    EXPECT_EQ(body->pixels->modes,
              (std::vector<Body::PixelSize>{{1024, 768}, {2560, 1600}, {2880, 1800}, {1440, 900}}));
    EXPECT_TRUE(body->pixels->original_hidpi);
    EXPECT_EQ(body->pixels->display_request_seq, 9);
    EXPECT_TRUE(body->encode());
}

TEST(SupportedResolutions, PreferCommonSizesIfThereAreTooMany) {
    std::vector<DisplayMode> many;
    for (std::uint32_t i = 0; i < 200; ++i) many.push_back(plain(5000 + i, 100));
    for (const auto& [width, height] : {std::pair(1920u, 1080u), {640u, 480u}, {800u, 600u}}) {
        many.push_back(plain(width, height));
    }
    const auto widths = [&](const DisplayMode& current) {
        std::vector<std::uint16_t> list;
        for (const auto& mode : supported_resolutions(many, current, {640, 480, false}, 0, 0).modes) {
            list.push_back(mode.width);
        }
        return list;
    };
    const auto with_pixels = widths(plain(800, 600));
    ASSERT_EQ(with_pixels.size(), 118u);
    EXPECT_EQ(std::vector(with_pixels.begin(), with_pixels.begin() + 4),
              (std::vector<std::uint16_t>{640, 800, 1920, 5085}));
    EXPECT_EQ(with_pixels.back(), 5199);
    EXPECT_EQ(widths({800, 600, 70'000, 600, 60}).size(), 187u);
}

TEST(DisplayModesFile, ContainsEachDisplayOnce) {
    const auto read = [](std::string_view text) { return base::read_json<DisplayModesFile>(text); };
    EXPECT_EQ(read("{}"), DisplayModesFile());
    EXPECT_EQ(read(R"({"1":{"width":1,"height":2,"prefer_hidpi":false},"1":[3,4,true]})"),
              (DisplayModesFile{{"1", {3, 4, true}}}));
    EXPECT_EQ(read(R"({"1":{"width":1,"height":2}})").error(),
              "missing field `prefer_hidpi` at line 1 column 27");
}

}  // namespace
}  // namespace quillomar::host

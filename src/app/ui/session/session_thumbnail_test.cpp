#include "app/ui/session/session_thumbnail.h"

#include <gtest/gtest.h>

#include "app/core/testing/fake_library.h"
#include "app/shell/video_textures.h"
#include "app/ui/controls/popover.h"
#include "app/ui/session/session_switcher_entries.h"
#include "app/ui/testing/test_controls.h"

namespace quillomar::app::testing {
namespace {

class SessionThumbnailTest : public ::testing::Test {
 protected:
    SessionThumbnailTest() {
        sessions.open_session_tab({.session = 1, .label = "Studio", .target = "a", .platform = "macOS"});
        sessions.open_session_tab({.session = 2, .label = "Office", .target = "b", .platform = "Windows 11"});
    }

    FakeLibrary library;
    SessionRegistry sessions{library};
};

TEST_F(SessionThumbnailTest, ShowsTheMiddleOfTheNewestFrame) {
    auto* const thumbnail = new SessionThumbnail(sessions, 1, 36);
    EXPECT_EQ(thumbnail->size(), QSize(64, 36));
    TestControls page({row({thumbnail, kStretch})});
    const auto colour = [&](int x) { return thumbnail->grab().toImage().pixelColor(x, 18); };
    const QColor nothing = colour(8);

    // The middle is blue. The red parts on both sides are cut off.
    constexpr int kWidth = 320, kHeight = 90;
    Bytes bgra;
    for (int i = 0; i < kWidth * kHeight; ++i) {
        const bool red = i % kWidth < 80 || i % kWidth >= 240;
        bgra.insert(bgra.end(), {std::uint8_t(red ? 0 : 255), 0, std::uint8_t(red ? 255 : 0), 255});
    }
    const platform::PixelBuffer picture{std::make_shared<const Bytes>(std::move(bgra)), kWidth, kHeight};
    const std::int64_t texture = shell::create_texture([] {});
    sessions.set_texture(1, texture);
    EXPECT_EQ(colour(8), nothing);
    zq_vtex_present(texture, &picture);
    EXPECT_TRUE(wait_until([&] { return colour(1) == Qt::blue && colour(62) == Qt::blue; }));

    sessions.set_texture(1, std::nullopt);
    EXPECT_EQ(colour(8), nothing);
    shell::dispose_texture(texture);
}

TEST_F(SessionThumbnailTest, SwitcherReturnsTheChosenSession) {
    TestControls page({new QWidget});
    std::vector<LayoutItem> entries;
    for (QWidget* const entry : build_session_switcher_entries(sessions)) entries.emplace_back(entry);
    const auto chosen =
        show_popover(&page, QRect(300, 20, 100, 20), 260, make_widget(column(entries, {5, 5, 5, 5})));
    page.process_pending_events();
    if (const QString folder = qEnvironmentVariable("QUILLOMAR_PICTURES"); !folder.isEmpty())
        page.grab().save(folder + "/session-switcher.png");
    page.click("session-entry-0");
    EXPECT_EQ(result(chosen), 0);
}

}  // namespace
}  // namespace quillomar::app::testing

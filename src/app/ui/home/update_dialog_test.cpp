#include <QLineEdit>

#include "app/core/testing/browser.h"
#include "app/ui/controls/label.h"
#include "app/ui/testing/test_window.h"
#include "platform/deployment.h"

namespace quillomar::app::testing {
namespace {

const std::string kOrigin(platform::kAccountOrigin);
const bridge::UpdateCheckResult kNewer{
    .status = "update_available",
    .latest_version = "4.2.0",
    .download_url = kOrigin + "/downloads/Quillomar-v4.2.0-macos-arm64.dmg",
    .release_notes_url = kOrigin + "/download",
    .current_version = "4.1.36"};

TEST(UpdateDialogTest, OpensTheDownloadOrShowsItsAddress) {
    Browser browser;
    TestWindow test;
    browser.refuse();
    RequiredUpdate& update = test.app.account.required_update;
    update.offer({.result = kNewer, .required = false});
    EXPECT_EQ(test.find<Label>("update-message")->text(), "You are on 4.1.36; the latest version is 4.2.0.");
    EXPECT_FALSE(test.shows("update-address"));
    EXPECT_EQ(test.find("dialog")->accessibleDescription(), test.find<Label>("update-message")->text())
        << "screen readers don't read out hidden texts";
    test.save_screenshots("update-available");

    test.click("dialog-primary");
    EXPECT_EQ(test.find<QLineEdit>("update-address")->text().toStdString(), kNewer.release_notes_url);
    test.save_screenshots("update-no-browser");

    browser.accept();
    test.click("dialog-primary");
    EXPECT_TRUE(wait_until([&] { return !update.prompt(); }));
    EXPECT_FALSE(test.shows("dialog"));
    EXPECT_EQ(browser.opened(), std::vector{*kNewer.release_notes_url});
}

TEST(UpdateDialogTest, StaysOpenIfTheUpdateIsRequired) {
    const Browser browser;
    TestWindow test;
    RequiredUpdate& update = test.app.account.required_update;
    update.offer({});
    test.save_screenshots("update-required");
    test.click("dialog-primary");
    EXPECT_TRUE(wait_until([&] { return !browser.opened().empty(); }));
    test.process_pending_events();
    EXPECT_TRUE(update.prompt());

    test.click("dialog-secondary");
    EXPECT_TRUE(wait_until([&] { return !update.prompt(); }));
}

}  // namespace
}  // namespace quillomar::app::testing

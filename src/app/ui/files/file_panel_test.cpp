#include "app/ui/files/file_panel.h"

#include <QFileDialog>
#include <QLineEdit>
#include <QTest>

#include "app/core/session/testing/shared_folder.h"
#include "app/ui/controls/label.h"
#include "app/ui/controls/layout.h"
#include "app/ui/session/testing/session_window.h"
#include "base/testing/environment.h"
#include "base/testing/temporary_folder.h"

namespace quillomar::app::testing {
namespace {

using List = call::session_file_list_directory;
using State = bridge::FileTransferStateDto;

/// A user without a downloads folder looks at the files of a remote computer.
class FilePanelTest : public ::testing::Test {
 protected:
    FilePanelTest() {
        environment_.set("HOME", home.path());
        test.app.sessions.open_session_tab({.session = 7, .label = "Studio Mac", .target = "studio"});
    }
    void open(const bridge::FileOpenUiResult& answer) {
        RemoteSession& session = test.app.remote_sessions.of(7);
        auto* const queue = new PullQueue(test.library, session);
        auto* const panel = new FilePanel(test.library, session, *queue);
        queue->setParent(panel);
        QWidget* const page = make_widget(column({panel, kStretch}));
        page->setParent(&test.window);
        test.process_pending_events();  // the window may have become smaller, to fit on the screen
        page->resize(test.window.size());
        page->show();
        test.library.answer<call::session_file_open>(answer);
        test.process_pending_events();
    }
    QString text(const char* name) { return test.find<Label>(name)->text(); }
    void double_click(const char* name) {
        test.click(name);
        QTest::mouseDClick(test.find(name), Qt::LeftButton);
        test.process_pending_events();
    }

    quillomar::testing::TemporaryFolder home;
    TestWindow test;

 private:
    quillomar::testing::ScopedEnvironment environment_;
};

TEST_F(FilePanelTest, OpensFoldersAndDownloadsTheSelection) {
    open(opened());
    EXPECT_EQ(text("files-status"), "Browsing and downloads allowed");
    std::vector<bridge::FileEntryInfo> shared = {
        entry("docs", Kind::Directory), entry("photos", Kind::Directory),
        entry("budget.xlsx", Kind::File, 48'212),
        entry("A recording of the meeting in which everybody spoke at the same time, in full length.mp4",
              Kind::File, 734'003'200),
        entry("latest", Kind::Symlink)};
    for (int i = 1; i < 9; ++i)
        shared.push_back(entry("scan " + std::to_string(i) + ".png", Kind::File, 90'000 * i));
    shared[2].modified = 1'800'000'000;
    test.library.answer<List>(page(shared, 48));
    test.process_pending_events();
    test.click("remote-file-photos");
    test.click("remote-file-budget.xlsx");
    EXPECT_EQ(text("files-chosen"), "2 items selected");
    EXPECT_EQ(text("files-size"), "-");
    test.save_screenshots("files-selected");
    test.click("remote-file-budget.xlsx");
    EXPECT_EQ(text("files-chosen"), "photos") << "this is what the button downloads now";
    EXPECT_EQ(text("files-kind"), "Folder");

    double_click("remote-file-docs");
    EXPECT_EQ(std::get<2>(test.library.calls<List>().back()), "docs");
    test.library.answer<List>(page({entry("docs/plan.txt", Kind::File, 2048)}));
    test.process_pending_events();
    EXPECT_FALSE(test.shows("remote-file-photos"));
    test.click("remote-file-plan.txt");
    EXPECT_EQ(text("files-size"), "2.0 KB");

    test.click("files-pull");
    EXPECT_EQ(text("files-error"), "Choose a folder to save to first");
    test.click("files-save-to");
    auto* const dialog = test.window.findChild<QFileDialog*>("folder-dialog");
    ASSERT_TRUE(dialog);
    dialog->findChild<QLineEdit*>()->setText(home.path().c_str());
    static_cast<QDialog*>(dialog)->accept();
    test.process_pending_events();
    EXPECT_EQ(text("files-destination").toStdString(), home.path());

    test.library.answer<call::session_start_file_pull>({.status = transfer(1, State::Queued, 0, 2048)});
    test.click("files-pull");
    EXPECT_EQ(text("pull-name-0"), "plan.txt");
    EXPECT_EQ(text("pull-status-0"), "0 B / 2.0 KB · 0 B/s");
    EXPECT_FALSE(test.shows("pull-name-1"));

    test.click("files-path-/shared");
    EXPECT_EQ(std::get<2>(test.library.calls<List>().back()), "");
}

TEST_F(FilePanelTest, ShowsTheNewestAndTheFailedTransfers) {
    std::filesystem::create_directory(home / "Downloads");
    open(opened());
    test.library.answer<List>(page({entry("docs", Kind::Directory)}));
    test.process_pending_events();
    test.click("remote-file-docs");
    bridge::FileTransferStatus failed = transfer(1, State::Failed, 100, 200);
    failed.error = {{}, "io", "No such file or directory (os error 2)"};
    const std::pair<const char*, bridge::FileTransferStatus> files[] = {
        {"one", failed},
        {"two", transfer(2, State::Completed, 100, 100)},
        {"three", transfer(3, State::Completed, 100, 100)},
        {"four", transfer(4, State::Completed, 4'300'000, 4'300'000)},
        {"five", transfer(5, State::Running, 3'000'000, 8'000'000)},
        {"six", transfer(6, State::Queued, 0, 734'003'200)},
    };
    std::vector<bridge::FileEntryInfo> entries;
    for (const auto& [name, status] : files) {
        entries.push_back(entry(std::string("docs/") + name));
        test.library.answer<call::session_start_file_pull>({.status = status});
    }
    test.library.answer<List>(page(entries));
    test.click("files-pull");
    ASSERT_TRUE(wait_until([&] { return text("pull-name-0") == "docs/six"; }));
    EXPECT_EQ(text("pull-status-2"), "Done · 4.1 MB");
    EXPECT_FALSE(test.find("pull-cancel-2")->isEnabled());
    EXPECT_EQ(text("pull-name-3"), "docs/one");
    EXPECT_EQ(text("pull-status-3"), "The file or its folder was deleted during the download");
    EXPECT_EQ(text("pull-failures"), "1 failed");
    test.save_screenshots("files-queue");

    test.click("pull-cancel-0");
    EXPECT_EQ(text("pull-status-0"), "Cancelling…");
    EXPECT_EQ(test.library.calls<call::session_cancel_file_transfer>().back(), std::tuple(7, 6));
}

/// Downloads start in order, so the newest ones in a large folder stay at 0 bytes until the end.
TEST_F(FilePanelTest, ShowsTransfersInProgress) {
    std::filesystem::create_directory(home / "Downloads");
    open(opened());
    test.library.answer<List>(page({entry("photos", Kind::Directory)}));
    test.process_pending_events();
    test.click("remote-file-photos");
    std::vector<bridge::FileEntryInfo> photos;
    for (int i = 1; i <= 9; ++i) {
        photos.push_back(entry("photos/" + std::to_string(i)));
        const auto state = i == 1 ? State::Completed : i <= 3 ? State::Running : State::Queued;
        test.library.answer<call::session_start_file_pull>({.status = transfer(i, state, 0, 1'500'000)});
    }
    test.library.answer<List>(page(photos));
    test.click("files-pull");
    ASSERT_TRUE(wait_until([&] { return text("pull-name-0") == "photos/9"; }));
    EXPECT_EQ(text("pull-name-1"), "photos/8");
    EXPECT_EQ(text("pull-name-2"), "photos/3");
    EXPECT_EQ(text("pull-name-3"), "photos/2");
}

TEST_F(FilePanelTest, ShowsWhatTheHostDoesntAllowAndHowToChangeIt) {
    bridge::TrustLocalStatus trust;
    trust.controller_key.emplace().controller_raw_pubkey_hex = std::string(64, 'c');
    test.library.answer_always<call::trust_local_status>({.status = trust});
    open(opened(false, true));
    EXPECT_EQ(text("files-status"), "Downloads only, no browsing");
    EXPECT_EQ(text("files-closed"), "The host does not allow browsing its files");
    EXPECT_FALSE(test.shows("files-pull"));
    test.save_screenshots("files-refused");
    test.click("files-share-command-copy");
    EXPECT_EQ(test.clipboard.text(), "quillomar-host share-files " + std::string(64, 'c'));
}

TEST(FilePanelOfASessionTest, OpensAboveTheVideoAndReloadsEachTime) {
    SessionWindow test;
    test.open(7, "Studio Mac", "macOS");
    test.receive(7);
    test.hover("toolbar-show");
    test.click("toolbar-files");
    test.library.answer<call::session_file_open>(opened());
    test.library.answer<List>(page({entry("docs", Kind::Directory), entry("plan.txt", Kind::File, 2048)}));
    test.process_pending_events();
    test.click("remote-file-plan.txt");
    test.save_screenshots("files-session");
    const QSize wide = test.window.size();
    test.window.resize(480, 900);
    test.process_pending_events();
    test.save_screenshots("files-narrow");
    test.window.resize(wide);
    test.process_pending_events();
    const QWidget* const panel = test.find("file-panel");
    EXPECT_LE(panel->geometry().bottom(), test.find("remote-video")->y());

    test.click("toolbar-files");
    EXPECT_FALSE(test.shows("file-panel"));
    test.click("toolbar-files");
    EXPECT_EQ(test.find<Label>("files-status")->text(), "Connecting…");
    EXPECT_FALSE(test.shows("remote-file-plan.txt"));
}

TEST(FilePanelOfASessionTest, SaysThatDisconnectingHasStoppedDownloads) {
    SessionWindow test;
    test.open(7, "Studio Mac", "macOS");
    test.receive(7);
    RemoteSession& session = test.app.remote_sessions.of(7);
    for (const int id : {1, 2}) {
        const State state = id == 1 ? State::Completed : State::Running;
        test.library.answer<call::session_start_file_pull>({.status = transfer(id, state, 0, 2048)});
    }
    PullQueue::of(test.library, session).pull({entry("one"), entry("two")}, "/tmp", false);
    test.process_pending_events();
    test.click("session-close-7");
    EXPECT_EQ(test.find<Label>("notice-text")->text().toStdString(),
              "The download from Studio Mac was stopped. Missing files: 1");
}

TEST(FilePanelOfASessionTest, SaysThatDisconnectingHasStoppedADownloadWhoseFilesArentKnownYet) {
    SessionWindow test;
    test.open(7, "Studio Mac", "macOS");
    RemoteSession& session = test.app.remote_sessions.of(7);
    PullQueue::of(test.library, session).pull({entry("photos", Kind::Directory)}, "/tmp", false);
    test.click("session-close-7");
    EXPECT_EQ(test.find<Label>("notice-text")->text().toStdString(),
              "The download from Studio Mac was stopped. Files are missing.");
}

}  // namespace
}  // namespace quillomar::app::testing

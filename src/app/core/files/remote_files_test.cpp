#include "app/core/files/remote_files.h"

#include <gtest/gtest.h>

#include "app/core/session/testing/shared_folder.h"
#include "app/core/session/testing/shown_session.h"
#include "base/testing/environment.h"
#include "base/testing/temporary_folder.h"

namespace quillomar::app::testing {
namespace {

using List = call::session_file_list_directory;
using Start = call::session_start_file_pull;

/// A session whose user hasn't selected a folder for downloads.
class RemoteFilesTest : public ::testing::Test {
 protected:
    RemoteFilesTest() { environment_.set("HOME", here.path()); }

    std::vector<std::string> names() const {
        std::vector<std::string> all;
        for (const auto& each : files.entries()) all.push_back(each.name);
        return all;
    }
    void wait_for_listing() {
        ASSERT_TRUE(wait_until([&] { return files.open_info() && !files.loading(); }));
    }

 private:
    quillomar::testing::ScopedEnvironment environment_;

 protected:
    quillomar::testing::TemporaryFolder here;
    ShownSession shown;
    FakeLibrary& library = shown.library;
    PullQueue queue{library, shown.session};
    RemoteFiles files{library, shown.session, queue};
};

TEST_F(RemoteFilesTest, LoadsAFolderPageByPage) {
    EXPECT_TRUE(files.opening());
    library.answer<call::session_file_open>(opened());
    library.answer<List>(page({entry("plan"), entry("docs", Kind::Directory)}, 48));
    wait_for_listing();
    files.load_more();
    files.load_more();
    library.answer<List>(page({entry("Letter")}));
    wait_for_listing();
    EXPECT_EQ(names(), (std::vector<std::string>{"docs", "Letter", "plan"}));
    EXPECT_FALSE(files.has_more());
    ASSERT_EQ(library.calls<List>().size(), 2U);
    EXPECT_EQ(std::get<3>(library.calls<List>()[1]), 48);
}

TEST_F(RemoteFilesTest, IgnoresALateListingOfAnotherFolder) {
    library.answer<call::session_file_open>(opened());
    ASSERT_TRUE(wait_until([&] { return files.loading(); }));
    files.navigate_to("docs");
    library.answer<List>(page({entry("a")}));
    library.answer<List>(page({entry("docs/b")}));
    wait_for_listing();
    EXPECT_EQ(names(), std::vector<std::string>{"b"});
}

TEST_F(RemoteFilesTest, DownloadsTheSelectionInOrder) {
    library.answer<call::session_file_open>(opened());
    library.answer<List>(page({entry("a"), entry("docs", Kind::Directory), entry("b"), entry("c")}));
    wait_for_listing();
    EXPECT_FALSE(files.can_pull());
    for (const int i : {3, 2, 0, 3}) files.focus_and_toggle(files.entries()[i]);
    files.pull_selection();
    EXPECT_EQ(files.error().to_string(), "Choose a folder to save to first");
    EXPECT_TRUE(library.calls<Start>().empty());

    files.set_destination(here.path());
    EXPECT_EQ(files.error().to_string(), "");
    library.answer_always<Start>({.status = transfer(1, bridge::FileTransferStateDto::Queued)});
    files.pull_selection();
    ASSERT_TRUE(wait_until([&] { return library.calls<List>().size() == 2; }));
    files.pull_selection();  // the download is still in progress
    library.answer<List>(page({entry("docs/d")}));
    ASSERT_TRUE(wait_until([&] { return !files.pulling(); }));
    std::vector<std::string> calls;
    for (const auto& each : library.calls<Start>()) calls.push_back(std::get<2>(each));
    EXPECT_EQ(calls, (std::vector<std::string>{"docs/d", "b"})) << "in the order of the list";
}

TEST_F(RemoteFilesTest, ReopensTheFilesInANewSession) {
    library.answer<call::session_file_open>({.error = {{{}, "invalid_session", ""}}});
    ASSERT_TRUE(wait_until([&] { return !files.opening(); }));
    EXPECT_EQ(files.error().to_string(), "The session has ended. Please connect again");
    shown.session.set_session(8);
    EXPECT_TRUE(files.opening());
    library.answer<call::session_file_open>(opened(false));
    ASSERT_TRUE(wait_until([&] { return !files.opening(); }));
    EXPECT_EQ(files.error().to_string(), "");
    EXPECT_TRUE(library.calls<List>().empty()) << "the host doesn't allow browsing";
}

}  // namespace
}  // namespace quillomar::app::testing

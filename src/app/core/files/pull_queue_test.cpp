#include "app/core/files/pull_queue.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include <fstream>

#include "app/core/session/testing/shared_folder.h"
#include "app/core/session/testing/shown_session.h"
#include "base/testing/temporary_folder.h"

namespace quillomar::app::testing {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::StartsWith;
using State = bridge::FileTransferStateDto;
using List = call::session_file_list_directory;
using Start = call::session_start_file_pull;
using Status = call::session_file_transfer_status;

class PullQueueTest : public ::testing::Test {
 protected:
    void start_pull(std::int64_t id, State state = State::Queued) {
        library.answer<Start>({.status = transfer(id, state, 0, 1000)});
        result(queue.pull({entry("file " + std::to_string(id))}, here.path(), false));
    }
    void pull_folder(const std::string& path, bool with_hidden = false) {
        result(queue.pull({entry(path, Kind::Directory)}, here.path(), with_hidden));
    }
    /// Returns the failed transfers as "name: error code".
    std::vector<std::string> failures() const {
        std::vector<std::string> all;
        for (const FileTransferRow& row : queue.transfers()) {
            if (row.status.state == State::Failed)
                all.push_back(row.name.toStdString() + ": " + row.status.error->code);
        }
        return all;
    }
    /// Returns the requested downloads as "remote path -> local path", relative to the test's folder.
    std::vector<std::string> pulled() const {
        std::vector<std::string> all;
        for (const auto& [session, root, path, folder, name, size] : library.calls<Start>()) {
            const std::filesystem::path local = std::filesystem::relative(folder, here.path()) / name;
            all.push_back(fmt::format("{} -> {}", path, local.string()));
        }
        return all;
    }
    /// Returns the ids of the transfers whose status was requested since the last call.
    std::vector<std::int64_t> polled_transfers() {
        std::vector<std::int64_t> ids;
        const auto all = library.calls<Status>();
        for (; asked_ < all.size(); ++asked_) ids.push_back(std::get<0>(all[asked_]));
        return ids;
    }

    ShownSession shown;
    FakeLibrary& library = shown.library;
    quillomar::testing::TemporaryFolder here;
    PullQueue queue{library, shown.session};

 private:
    std::size_t asked_ = 0;
};

TEST_F(PullQueueTest, DownloadsFoldersRecursively) {
    library.answer_always<Start>({.status = transfer(1, State::Queued)});
    library.answer<List>(page({entry("docs/a"), entry("docs/sub", Kind::Directory)}, 48));
    library.answer<List>(page({entry("docs/link", Kind::Symlink), entry("docs/b"), entry("other/c")}));
    library.answer<List>(page({entry("docs/sub/d"), entry("docs/sub/empty", Kind::Directory)}));
    library.answer<List>(page({}));
    pull_folder("docs", true);

    EXPECT_THAT(pulled(), ElementsAre("docs/a -> docs/a", "docs/b -> docs/b", "docs/sub/d -> docs/sub/d"));
    EXPECT_EQ(queue.transfers().back().name, "docs/sub/d");
    EXPECT_TRUE(std::filesystem::is_directory(here / "docs/sub/empty"));
    EXPECT_THAT(failures(), IsEmpty());
    EXPECT_EQ(library.calls<List>()[1], std::tuple(7, "shared", "docs", 48, 48, true));
}

TEST_F(PullQueueTest, SkipsAFolderThatCantBeListedCompletely) {
    library.answer<List>(page({entry("docs/a"), entry("docs/sub", Kind::Directory)}));
    library.answer<List>({.error = {{{}, "quota", ""}}});
    pull_folder("docs");
    EXPECT_THAT(failures(), ElementsAre("docs/sub: quota"));
    EXPECT_THAT(pulled(), ElementsAre());
    EXPECT_TRUE(std::filesystem::is_empty(here.path()));
}

TEST_F(PullQueueTest, RejectsNamesThatLeadOutOfTheFolder) {
    for (const std::string name : {"", ".", "..", "../up", "/etc", "line\nbreak", "\x7f", "\u0085"}) {
        bridge::FileEntryInfo folder = entry("docs", Kind::Directory);
        folder.name = name;
        result(queue.pull({folder}, here / "in", false));
        EXPECT_EQ(failures().back(), name + ": path_denied");
        EXPECT_TRUE(std::filesystem::is_empty(here.path())) << name;
    }
    EXPECT_TRUE(library.calls<List>().empty());

    // Subfolders are refused, too. The rest is downloaded anyway.
    library.answer_always<Start>({.status = transfer(1, State::Queued)});
    library.answer<List>(page({entry("docs/..", Kind::Directory), entry("docs/a")}));
    pull_folder("docs");
    EXPECT_EQ(failures().back(), "docs/..: path_denied");
    EXPECT_THAT(pulled(), ElementsAre("docs/a -> docs/a"));
}

TEST_F(PullQueueTest, SkipsOnlySubfoldersThatTheHostRefuses) {
    library.answer_always<Start>({.status = transfer(1, State::Queued)});
    library.answer<List>(
        page({entry("docs/10:30", Kind::Directory), entry("docs/locked", Kind::Directory), entry("docs/a")}));
    library.answer<List>({.error = {{{}, "path_denied", ""}}});
    library.answer<List>({.error = {{{}, "permission_denied", ""}}});
    pull_folder("docs");
    EXPECT_THAT(failures(), ElementsAre("docs/10:30: path_denied", "docs/locked: permission_denied"));
    EXPECT_THAT(pulled(), ElementsAre("docs/a -> docs/a"));
}

TEST_F(PullQueueTest, ReportsLocalErrorsAndContinues) {
    std::ofstream(here / "docs") << "a file is in the way";
    library.answer_always<Start>({.status = transfer(1, State::Queued)});
    library.answer<List>(page({entry("docs/a")}));
    pull_folder("docs");
    EXPECT_THAT(failures(), ElementsAre("docs: io"));
    EXPECT_THAT(queue.transfers()[0].status.error->message, StartsWith(here / "docs"));
    library.answer<List>(page({entry("photos/b")}));
    pull_folder("photos");
    EXPECT_THAT(pulled(), ElementsAre("photos/b -> photos/b"));
}

TEST_F(PullQueueTest, ListsFailedDownloadsUntilTheyAreRetried) {
    library.answer<Start>({.error = {{{}, "quota", ""}}});
    result(queue.pull({entry("a")}, here.path(), false));
    start_pull(2);
    EXPECT_THAT(failures(), ElementsAre("a: quota"));
    library.answer<Start>({.status = transfer(3, State::Queued, 0, 1000)});
    result(queue.pull({entry("a")}, here.path(), false));
    EXPECT_THAT(failures(), IsEmpty());
    EXPECT_EQ(queue.transfers().size(), 2U);
}

TEST_F(PullQueueTest, ListsSeveralFoldersAtTheSameTime) {
    library.answer_always<Start>({.status = transfer(1, State::Queued)});
    const auto pulled_all = queue.pull({entry("docs", Kind::Directory)}, here.path(), false);
    std::vector<bridge::FileEntryInfo> folders;
    folders.reserve(10);
    for (int i = 0; i < 10; ++i) folders.push_back(entry("docs/" + std::to_string(i), Kind::Directory));
    library.answer<List>(page(folders));
    ASSERT_TRUE(wait_until([&] { return library.calls<List>().size() == 9; }));
    for (int i = 0; i < 10; ++i) library.answer<List>(page({entry("docs/" + std::to_string(i) + "/file")}));
    result(pulled_all);
    EXPECT_EQ(pulled().size(), 10U);
    EXPECT_EQ(pulled().back(), "docs/9/file -> docs/9/file");
}

TEST_F(PullQueueTest, PollsNoQueuedTransfersBehindTheFirst) {
    for (const std::int64_t id : {1, 2, 3, 4}) start_pull(id, id == 2 ? State::Running : State::Queued);
    library.answer<Status>({.status = transfer(1, State::Completed, 1000, 1000, 500)});
    library.answer<Status>({.status = transfer(2, State::Running, 300, 1000, 200)});
    library.answer<Status>({.status = transfer(3, State::Queued, 0, 1000, 100)});
    ASSERT_TRUE(wait_until([&] { return queue.transfers()[2].status.updated_at_ms == 100; }));
    EXPECT_THAT(polled_transfers(), ElementsAre(1, 2, 3));
    EXPECT_EQ(queue.transfers()[1].bytes_per_second, 1500);

    library.answer<Status>({.error = {{{}, "io", "that went wrong"}}});
    library.answer<Status>({.status = transfer(3, State::Running, 10, 1000, 200)});
    library.answer<Status>({.status = transfer(4, State::Queued, 0, 1000, 200)});
    ASSERT_TRUE(wait_until([&] { return queue.transfers()[3].status.updated_at_ms == 200; }));
    EXPECT_THAT(polled_transfers(), ElementsAre(2, 3, 4))
        << "a failed request doesn't change the transfer's state";
    EXPECT_EQ(queue.transfers()[1].status.bytes_done, 300);
    EXPECT_EQ(queue.transfers()[2].bytes_per_second, 0)
        << "an earlier session may have received the 10 bytes";
}

TEST_F(PullQueueTest, ContinuesDownloadsInTheNextSession) {
    for (const std::int64_t id : {1, 2, 3}) start_pull(id);
    library.answer<List>({.error = {{{}, "protocol", "session disconnected"}}});
    pull_folder("docs");
    bridge::FileTransferStatus lost = transfer(2, State::Failed);
    lost.error = {{}, "protocol", "file payload timeout"};
    library.answer<Status>({.status = transfer(1, State::Completed)});
    library.answer<Status>({.status = lost});
    library.answer<Status>({.status = transfer(3, State::Cancelled)});

    shown.session.set_session(8);
    library.answer<call::session_file_open>(opened());
    bridge::FileTransferStatus restarted = transfer(4, State::Completed);
    restarted.session_id = 8;
    library.answer<Start>({.status = restarted});
    library.answer<List>(page({entry("docs/a")}));
    library.answer<Start>({.status = restarted});
    ASSERT_TRUE(wait_until([&] { return library.calls<Start>().size() == 5; }));
    EXPECT_THAT(pulled(), ElementsAre("file 1 -> ./file 1", "file 2 -> ./file 2", "file 3 -> ./file 3",
                                      "file 2 -> ./file 2", "docs/a -> docs/a"));
    EXPECT_EQ(std::get<0>(library.calls<Start>().back()), 8);
    ASSERT_TRUE(wait_until([&] { return queue.transfers().size() == 4; }));
    EXPECT_THAT(failures(), IsEmpty());
}

TEST_F(PullQueueTest, CancelsInterruptedDownloads) {
    for (const std::int64_t id : {1, 2, 3}) start_pull(id, State::Running);
    queue.cancel_transfer(3);
    shown.session.link.on_connection_lost({.code = "downlink_silent", .message = ""});
    for (const std::int64_t id : {1, 2, 3}) library.answer<Status>({.status = transfer(id, State::Failed)});
    ASSERT_TRUE(wait_until([&] { return queue.transfers()[2].status.state == State::Cancelled; }));
    EXPECT_TRUE(queue.is_interrupted(queue.transfers()[0]));
    EXPECT_EQ(queue.unfinished(), 2U);
    queue.cancel_transfer(1);
    EXPECT_EQ(queue.unfinished(), 1U);

    shown.session.set_session(8);
    library.answer<call::session_file_open>(opened());
    library.answer<Start>({.status = transfer(4, State::Queued)});
    ASSERT_TRUE(wait_until([&] { return library.calls<Start>().size() == 4; }));
    EXPECT_EQ(pulled().back(), "file 2 -> ./file 2");
    EXPECT_EQ(queue.unfinished(), 1U);
}

TEST_F(PullQueueTest, CancelsAQueuedTransfer) {
    for (const std::int64_t id : {1, 2, 3}) start_pull(id);
    queue.cancel_transfer(3);
    EXPECT_EQ(queue.transfers()[2].status.state, State::Cancelling);
    library.answer<call::session_cancel_file_transfer>({});
    library.answer<Status>({.status = transfer(1, State::Queued, 0, 1000, 200)});
    library.answer<Status>({.status = transfer(3, State::Cancelled, 0, 1000, 200)});
    ASSERT_TRUE(wait_until([&] { return queue.transfers()[2].status.state == State::Cancelled; }));
    EXPECT_EQ(library.calls<call::session_cancel_file_transfer>()[0], std::tuple(7, 3));
    EXPECT_THAT(polled_transfers(), ElementsAre(1, 3));
}

}  // namespace
}  // namespace quillomar::app::testing

#include "app/core/files/remote_files.h"

#include <QCoreApplication>

#include <fstream>

#include "app/core/session/remote_session.h"
#include "app/core/testing/result.h"
#include "base/files.h"
#include "session_calls.h"

namespace quillomar::e2e {
namespace {

namespace fs = std::filesystem;

/// Calls the client library like the app's logic, but blocks until each answer has arrived.
class BlockingLibrary : public app::Library {
 protected:
    void make(std::int32_t function, bool sync, crypto::SecretBuffer arguments,
              AnswerCallback on_answer) override {
        const auto mode = sync ? bridge::CallMode::Sync : bridge::CallMode::Free;
        const auto answer = ClientLibrary::loaded().ask(function, mode, arguments);
        const ByteView content = answer ? ByteView(*answer) : bytes_of(answer.error());
        Bytes record{static_cast<std::uint8_t>(answer ? 0 : 1)};
        record.insert(record.end(), content.begin(), content.end());
        on_answer(record);
    }
};

/// Returns everything below a folder: the content of files, and a fixed text for folders.
std::map<std::string, std::string> tree(const fs::path& folder) {
    std::map<std::string, std::string> all;
    for (const auto& each : fs::recursive_directory_iterator(folder)) {
        const std::string path = fs::relative(each.path(), folder);
        all[path] = each.is_directory() ? "a folder" : base::read_text_file(each.path(), 1 << 20).value();
    }
    return all;
}

TEST_F(SessionCalls, FetchAFolderWithItsContents) {
    fs::path deepest = shared_ / "docs";
    for (int depth = 0; depth < 10; ++depth) deepest /= "层 " + std::to_string(depth);
    fs::create_directories(deepest / "empty");
    std::ofstream(deepest / "secret plan.txt") << "dig";
    for (int i = 0; i < 60; ++i)
        std::ofstream(shared_ / "docs" / ("note " + std::to_string(i))) << std::string(i, 'x');

    int arguments = 0;
    QCoreApplication application(arguments, nullptr);
    const auto connected = connect(1);
    ASSERT_TRUE(connected.session) << connected.error->message;
    BlockingLibrary library;
    app::Navigator navigator;
    app::TransmitResolutionStore transmit_resolution;
    const app::SessionTab tab{.session = connected.session->id, .label = "Studio", .target = ""};
    app::RemoteSession session(library, navigator, transmit_resolution, tab, [] { return QFuture<bool>(); });

    const testing::TemporaryFolder here;
    app::PullQueue queue(library, session);
    app::RemoteFiles files(library, session, queue);
    ASSERT_EQ(files.entries().size(), 1U) << files.error().to_string().toStdString();
    files.focus_and_toggle(files.entries()[0]);
    files.set_destination(here.path());
    files.pull_selection();
    EXPECT_TRUE(app::testing::wait_until([&] { return !files.pulling(); }));
    const auto& transfers = queue.transfers();
    EXPECT_EQ(transfers.size(), 61U);

    // The connection is lost during the transfer.
    EXPECT_FALSE(ask<call::session_disconnect>(session.session()).error);
    session.set_session(connect(1).session->id);
    EXPECT_TRUE(app::testing::wait_until([&] {
        return std::ranges::all_of(transfers, [](const app::FileTransferRow& each) {
            return each.status.state == bridge::FileTransferStateDto::Completed;
        });
    }));
    EXPECT_EQ(tree(here.path()), tree(shared_.path()));
    EXPECT_FALSE(ask<call::session_disconnect>(session.session()).error);
}

}  // namespace
}  // namespace quillomar::e2e

#include "app/core/session/clipboard_sync.h"

#include <gmock/gmock.h>

#include <QElapsedTimer>

#include "app/core/common/system_clipboard.h"
#include "app/core/session/testing/shown_session.h"
#include "app/core/testing/test_clipboard.h"

namespace quillomar::app::testing {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using Send = call::session_send_clipboard_text;

class ClipboardSyncTest : public ::testing::Test, protected ShownSession {
 protected:
    /// Triggers a check, because the clipboard is checked immediately when the user returns.
    void check() {
        session.set_away(true);
        session.set_away(false);
        for (int round = 0; round < 5; ++round) QCoreApplication::processEvents();
    }
    void copy(const std::string& text) {
        clipboard.copy(text);
        check();
    }
    void refuse(const char* code) {
        library.answer<Send>({.error = bridge::ConnectErrorInfo{{}, code, ""}});
        for (int round = 0; round < 5; ++round) QCoreApplication::processEvents();
    }
    /// Returns the texts that were sent since the last call.
    std::vector<std::string> sent() {
        std::vector<std::string> texts;
        const auto calls = library.calls<Send>();
        for (std::size_t i = std::exchange(seen_, calls.size()); i < calls.size(); ++i)
            texts.push_back(std::get<1>(calls[i]));
        return texts;
    }

    TestClipboard clipboard;

 private:
    std::size_t seen_ = 0;
};

TEST_F(ClipboardSyncTest, SendsLocalTextOncePerCopy) {
    library.answer_always<Send>({});
    copy("one");
    check();
    copy("two");
    copy("two");
    clipboard.copy(std::nullopt);
    check();
    EXPECT_THAT(sent(), ElementsAre("one", "two", "two"))
        << "the remote clipboard may contain an image by the second copy";

    session.set_shown(false);
    copy("three");
    EXPECT_THAT(sent(), IsEmpty()) << "only the visible tab sends the clipboard";
    session.set_shown(true);
    EXPECT_TRUE(wait_until([&] { return !library.calls<Send>().empty() && sent().size() == 1; }))
        << "the clipboard is also checked periodically";
}

TEST_F(ClipboardSyncTest, DoesntSendSecretsOfTheApp) {
    library.answer_always<Send>({});
    keep_secret_local("code one\ncode two\ncode three");
    copy("code one\ncode two\ncode three");
    copy("code two\ncode three\n");
    copy("codethree");
    copy("code two and a half");
    EXPECT_THAT(sent(), ElementsAre("code two and a half"));

    clipboard.copy("code of an earlier run", true);
    check();
    EXPECT_THAT(sent(), IsEmpty());
}

TEST_F(ClipboardSyncTest, ReceivesRemoteTextWithoutSendingItBack) {
    library.answer_always<Send>({});
    copy("here");
    library.answer<call::session_receive_video_frame>({.clipboard_text = "from there"});
    EXPECT_TRUE(wait_until([&] { return clipboard.text() == "from there"; }));
    EXPECT_EQ(last_copied_text(), "from there") << "it must remain available after the app has ended";
    check();
    EXPECT_THAT(sent(), ElementsAre("here"));
    copy("here");
    EXPECT_THAT(sent(), ElementsAre("here"))
        << "the remote clipboard has changed since, so the text is sent again";

    const auto polls = library.calls<call::session_receive_video_frame>().size();
    library.answer<call::session_receive_video_frame>({.clipboard_text = std::string(262'145, 'x')});
    wait_until([&] { return library.calls<call::session_receive_video_frame>().size() > polls; });
    EXPECT_EQ(clipboard.text(), "here");
}

TEST_F(ClipboardSyncTest, ReceivesTheSameTextAgainAfterAnImageWasCopiedHere) {
    library.answer_always<Send>({});
    for (int time = 0; time < 2; ++time) {
        library.answer<call::session_receive_video_frame>({.clipboard_text = "from there"});
        EXPECT_TRUE(wait_until([&] { return clipboard.text() == "from there"; }));
        clipboard.copy(std::nullopt);
    }
    copy("from there");
    EXPECT_THAT(sent(), IsEmpty()) << "clipboard managers can copy it again when a newer text exists there";

    copy("here");
    clipboard.copy(std::nullopt);
    const auto polls = library.calls<call::session_receive_video_frame>().size();
    library.answer<call::session_receive_video_frame>({.clipboard_text = "here"});
    wait_until([&] { return library.calls<call::session_receive_video_frame>().size() > polls; });
    EXPECT_EQ(clipboard.text(), std::nullopt) << "the text was sent from here";
}

TEST_F(ClipboardSyncTest, CopiesRemoteTextAgainWhenTheUserReturns) {
    library.answer_always<Send>({});
    library.answer<call::session_receive_video_frame>({.clipboard_text = "from there"});
    ASSERT_TRUE(wait_until([&] { return clipboard.text() == "from there"; }));
    const std::int64_t ignored = clipboard.change_count();
    check();
    EXPECT_EQ(clipboard.change_count(), ignored) << "something newer may still follow";
    EXPECT_TRUE(wait_until([&] { return clipboard.change_count() > ignored; }));
    EXPECT_EQ(clipboard.text(), "from there");

    check();
    clipboard.copy("here");  // KDE passes it on a moment after the user has returned
    const std::int64_t newest = clipboard.change_count();
    QElapsedTimer time;
    time.start();
    wait_until([&] { return time.hasExpired(1500); });
    EXPECT_EQ(clipboard.change_count(), newest) << "the program's copy can contain more than the text";
}

TEST_F(ClipboardSyncTest, ResendsUnconfirmedTextInANewSession) {
    library.answer<Send>({});
    copy("while the link is down");
    EXPECT_EQ(sent().size(), 1U);
    session.set_session(8);
    check();
    EXPECT_THAT(sent(), ElementsAre("while the link is down"));
    session.set_session(9);
    library.answer<Send>({});  // answer to the previous session's request
    check();
    check();
    EXPECT_THAT(sent(), ElementsAre("while the link is down"));

    library.answer<Send>({});
    const auto polls = [&] { return library.calls<call::session_receive_video_frame>(); };
    ASSERT_TRUE(wait_until([&] { return !polls().empty() && std::get<0>(polls().back()) == 9; }));
    for (std::size_t earlier = 1; earlier < polls().size(); ++earlier)
        library.answer<call::session_receive_video_frame>({});  // polls of the previous sessions
    library.answer<call::session_receive_video_frame>({.clipboard_text = "from there"});
    EXPECT_TRUE(wait_until([&] { return clipboard.text() == "from there"; }));
    session.set_session(10);
    check();
    EXPECT_THAT(sent(), IsEmpty()) << "the remote computer may have a newer text";
}

TEST_F(ClipboardSyncTest, ReportsOversizedLocalTextOnce) {
    library.answer_always<Send>({});
    copy(std::string(262'144, 'x'));
    EXPECT_EQ(sent().size(), 1U);
    EXPECT_EQ(navigator.notices(), 0);
    for (int time = 0; time < 2; ++time) copy(std::string(262'145, 'x'));
    EXPECT_THAT(sent(), IsEmpty());
    EXPECT_EQ(navigator.notices(), 1);
    EXPECT_EQ(navigator.notice()->text.to_string(),
              "Copied text is over 256 KB and was not sent to the remote computer.");
}

TEST_F(ClipboardSyncTest, ReportsOversizedRemoteText) {
    library.answer<call::session_receive_video_frame>(
        {.error = bridge::ConnectErrorInfo{{}, "clipboard_too_large", ""}});
    EXPECT_TRUE(wait_until([&] { return navigator.notices() == 1; }));
    EXPECT_EQ(navigator.notice()->text.to_string(),
              "Text copied on the remote computer is over 256 KB and was not sent to this device.");
}

TEST_F(ClipboardSyncTest, RetriesOrReportsFailures) {
    const struct {
        const char* code;
        const char* notice;
        bool tried_again;
    } cases[] = {
        {"clipboard_host_caps_pending", "", true},
        {"clipboard_host_caps_unknown", "Clipboard sync is paused", true},
        {"clipboard_host_caps_unknown", "", true},
        {"clipboard_peer_unsupported", "Copied text is too long ", false},
        {"clipboard_too_large", "Copied text is over 256 ", false},
    };
    int number = 0;
    for (const auto& one : cases) {
        const std::string text = "text " + std::to_string(++number);
        navigator.dismiss_notice();
        copy(text);
        refuse(one.code);
        EXPECT_THAT(sent(), ElementsAre(text));
        const QString notice = navigator.notice() ? navigator.notice()->text.to_string() : QString();
        EXPECT_EQ(notice.left(24), one.notice);
        check();
        if (one.tried_again) {
            EXPECT_THAT(sent(), ElementsAre(text));
            library.answer<Send>({});
            check();
        }
        EXPECT_THAT(sent(), IsEmpty());
    }
}

}  // namespace
}  // namespace quillomar::app::testing

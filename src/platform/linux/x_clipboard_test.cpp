#include <gtest/gtest.h>

#include <thread>

#include "base/clock.h"
#include "base/testing/eventually.h"
#include "platform/clipboard.h"
#include "platform/linux/x_connection.h"
#include "platform/testing/virtual_display.h"

namespace quillomar::platform {
namespace {

using testing::eventually;
using testing::VirtualDisplay;

std::unique_ptr<Clipboard> open() {
    auto clipboard = open_clipboard();
    EXPECT_TRUE(clipboard);
    return clipboard ? *std::move(clipboard) : nullptr;
}

/// Waits for this number of changes, and returns the text.
std::optional<std::string> text_after(Clipboard& clipboard, std::int64_t changes) {
    const Instant deadline = base::monotonic_now() + testing::kTimeout;
    while (clipboard.change_count() < changes && base::monotonic_now() < deadline) {
        std::this_thread::sleep_for(1ms);
    }
    EXPECT_EQ(clipboard.change_count(), changes);
    return clipboard.text();
}

std::string long_text() {
    std::string text;
    while (text.size() < 200'000) text += "Ünïcode, 远程控制, дальний стол, 🖥\n";
    return text;
}

TEST(Clipboard, TransfersTextBetweenPrograms) {
    VirtualDisplay server;
    const auto here = open();
    const auto there = open();
    std::int64_t changes = 0;
    for (const std::string& text : {std::string("short"), long_text(), std::string(), std::string("last")}) {
        ++changes;
        ASSERT_TRUE(here->set_text(text));
        EXPECT_EQ(here->change_count(), changes) << "counted once, and immediately";
        EXPECT_EQ(text_after(*there, changes), text);

        ++changes;
        ASSERT_TRUE(there->set_text(text + "!"));
        EXPECT_EQ(text_after(*here, changes), text + "!");
    }
    EXPECT_EQ(there->change_count(), changes);
}

TEST(Clipboard, TruncatesHugeTexts) {
    constexpr std::size_t kLimit = 16 * 1024 * 1024;
    VirtualDisplay server;
    const auto here = open();
    const auto there = open();
    std::string text;
    while (text.size() <= kLimit) text += "€";
    ASSERT_TRUE(here->set_text(text));
    EXPECT_TRUE(text_after(*there, 1) == text.substr(0, kLimit - 1))
        << "the last character must not be split";
}

TEST(Clipboard, TextRemainsAvailableAfterClosing) {
    VirtualDisplay server;
    const auto text = long_text();
    ASSERT_TRUE(open()->set_text(text));

    const auto later = open();
    const Instant deadline = base::monotonic_now() + testing::kTimeout;
    while (!later->text() && base::monotonic_now() < deadline) std::this_thread::sleep_for(1ms);
    EXPECT_EQ(later->text(), text);
    EXPECT_EQ(later->change_count(), 0) << "existing content isn't a change";
}

TEST(Clipboard, CountsOnlyWhatTheUserCopies) {
    VirtualDisplay server;
    const auto here = open();
    const auto there = open();
    const auto connection = XConnection::open().value();
    const Atom clipboard = XInternAtom(connection.get(), "CLIPBOARD", False);
    const Atom manager = XInternAtom(connection.get(), "CLIPBOARD_MANAGER", False);
    const auto set_owner = [&](Atom selection, Window owner) {
        XSetSelectionOwner(connection.get(), selection, owner, CurrentTime);
        XSync(connection.get(), False);
    };
    for (const std::int64_t changes : {1, 2}) {
        there->set_text("text");
        EXPECT_EQ(text_after(*here, changes), "text") << "the same text can be copied again";
    }

    // KDE on Wayland empties the clipboard while the user is in another program.
    set_owner(clipboard, None);
    EXPECT_TRUE(eventually("an empty clipboard", [&] { return !here->text(); }));
    here->set_text("received in the meantime");
    EXPECT_EQ(here->change_count(), 3);
    there->set_text("text");
    EXPECT_TRUE(eventually("the returned text", [&] { return here->text() == "text"; }));
    EXPECT_EQ(here->change_count(), 3);

    // Other desktops have a clipboard manager, which takes over the text of programs that end.
    set_owner(manager, XGetSelectionOwner(connection.get(), clipboard));
    there->set_secret("text");
    EXPECT_TRUE(eventually("the manager's copy", [&] { return here->has_secret(); }));
    EXPECT_EQ(here->change_count(), 3);
    there->set_text("from the manager's history");
    EXPECT_EQ(text_after(*here, 4), "from the manager's history");
}

TEST(Clipboard, MarksSecrets) {
    VirtualDisplay server;
    const auto here = open();
    const auto there = open();
    ASSERT_TRUE(here->set_secret("recovery code"));
    EXPECT_TRUE(here->has_secret());
    EXPECT_EQ(text_after(*there, 1), "recovery code");
    EXPECT_TRUE(there->has_secret());

    ASSERT_TRUE(there->set_text("no secret"));
    EXPECT_FALSE(there->has_secret());
    EXPECT_EQ(text_after(*here, 2), "no secret");
    EXPECT_FALSE(here->has_secret());
}

TEST(Clipboard, NeedsADisplay) {
    VirtualDisplay server;
    const auto clipboard = open();
    server.end();
    EXPECT_FALSE(clipboard->set_text("nowhere"));
    EXPECT_FALSE(open_clipboard());
}

}  // namespace
}  // namespace quillomar::platform

#include "platform/clipboard.h"
#include "base/files.h"
#include "fixture.h"

namespace quillomar::e2e {
namespace {

std::string mixed_scripts(std::size_t length, std::string_view seed) {
    std::string text(seed);
    while (text.size() < length) text += "Grüße, мир, 世界, שלום, \U0001F30D! ";
    return text;
}

TEST_F(HostTest, CopiedTextCanBePastedOnTheOtherSide) {
    const auto clipboard = platform::open_clipboard().value();
    clipboard->set_text("copied before the session");
    RemoteControl controller(host_id, address, key(1));
    ASSERT_EQ(controller.connect_result, "ok");
    const auto paste_file = home_ / "pasted";
    const auto pasted = [&] {
        const std::string answer = controller.execute("paste " + paste_file.string());
        return answer == "ok" ? base::read_text_file(paste_file, 1 << 20).value() : answer;
    };

    for (const char* round : {"first", "second"}) {
        const std::string from_controller = mixed_scripts(200'000, round);
        EXPECT_EQ(controller.execute("copy " + from_controller), "ok");
        EXPECT_TRUE(testing::eventually("the text on the host's clipboard",
                                        [&] { return clipboard->text() == from_controller; }));

        const std::string from_host = mixed_scripts(200'000, std::string("host's ") + round);
        clipboard->set_text(from_host);
        EXPECT_TRUE(pasted() == from_host) << "must be neither the previous text nor an echo";
    }
    clipboard->set_text(std::string(262'145, 'x'));
    EXPECT_EQ(pasted(), "failed: the text is too large");
}

}  // namespace
}  // namespace quillomar::e2e

/*
 * Compares the exact title and body for a table of events and languages. The cases cover no, one
 * and several devices, notices with and without sound, and one or several connections.
 */
#include "host/desktop/notice_texts.h"

#include <gtest/gtest.h>

namespace quillomar::host {
namespace {

using namespace notice_event;
using enum platform::Language;

TEST(NoticeTexts, NameTheControllers) {
    struct Case {
        NoticeEvent notice;
        platform::Language language;
        NoticeTexts texts;
    };
    // Ends only the bodies about running sessions. The leading line break puts it on a line of its
    // own.
    const std::string how_to_end = "\nTo end it, turn off “Allow remote control” in Quillomar.";
    // Two devices alone are counted in the text, but three together with the password channel give
    // the combined text without a number. A single missed connection is written with its number in
    // Chinese and without it in English.
    const Case cases[] = {
        {Started{false, 1, false},
         English,
         {"Being remotely controlled", "Controller: a device authorised on this account" + how_to_end}},
        {Started{true, 2, false},
         English,
         {"Being remotely controlled — sound is being sent",
          "Controller: 2 devices authorised on this account" + how_to_end}},
        {Started{false, 0, true},
         TraditionalChinese,
         {"正在被遠端控制",
          "控制端：以存取密碼或一次性密碼連線\n如需結束，請在 Quillomar 中關閉「允許遠端控制」。"}},
        {Started{false, 3, true},
         SimplifiedChinese,
         {"正在被远程控制",
          "控制端：本账号已授权的设备，以及凭访问密码或一次性密码的连接\n"
          "如需结束，请在 Quillomar 中关闭“允许远程控制”。"}},
        {Ended{1},
         English,
         {"Remote control has ended", "Quillomar: no controller is connected to this computer"}},
        {Ended{2}, SimplifiedChinese, {"远程控制已结束", "Quillomar：期间共 2 次远程连接，现已全部断开"}},
        {Missed{1, 1, false},
         SimplifiedChinese,
         {"刚才有 1 次远程连接（已结束）", "控制端：本账号已授权的设备"}},
        {Missed{1, 0, true},
         English,
         {"A remote connection just took place (ended)",
          "Controller: connected with the access password or a one-time password"}},
        {Missed{3, 1, false},
         English,
         {"3 remote connections just took place (ended)", "Controller: a device authorised on this account"}},
    };
    for (const Case& c : cases) {
        const NoticeTexts texts = notice_texts(c.notice, c.language);
        // Title and body are compared separately, so that a failure shows which of them differs.
        EXPECT_EQ(texts.title, c.texts.title);
        EXPECT_EQ(texts.body, c.texts.body);
    }
}

}  // namespace
}  // namespace quillomar::host

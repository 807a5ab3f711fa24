#include "app/core/session/soft_keyboard.h"

#include <gtest/gtest.h>

namespace quillomar::app {
namespace {

/// "<" for a backspace, "\n" and "\t" for their keys, each other character as it is.
QString sent(const QString& previous, const QString& current) {
    QString all;
    int held = 0;
    for (const auto& event : soft_keyboard_input(diff_soft_keyboard_text(previous, current))) {
        if (event.key_action == bridge::KeyAction::TextCommit) {
            const auto character = static_cast<char32_t>(event.code_point);
            all += QString::fromUcs4(&character, 1);
        } else if (event.key_action == bridge::KeyAction::Down) {
            held = event.hid_usage;
            all += held == 42 ? '<' : held == 40 ? '\n' : held == 43 ? '\t' : '?';
        } else {
            EXPECT_EQ(event.hid_usage, held);
        }
    }
    return all;
}

TEST(SoftKeyboard, SendsWhatHasChanged) {
    const struct {
        const char *previous, *current, *sent;
    } cases[] = {
        {"111", "111", ""},     {"111", "11é", "<é"}, {"111", "111a\n\t", "a\n\t"},
        {"1ni", "1你", "<<你"}, {"1", "1😀", "😀"},     {"1😀", "1😁", "<<😁"},  // they begin with the same half
        {"1😀", "1", "<<"},
    };
    for (const auto& one : cases) EXPECT_EQ(sent(one.previous, one.current), one.sent) << one.current;
}

TEST(SoftKeyboard, NobodyDeletesMoreThan64CharactersAtOnce) {
    const QString seed(100, '1');
    EXPECT_EQ(sent(seed, seed.first(36)), QString(64, '<'));
    EXPECT_EQ(sent(seed, seed.first(35) + "new"), "");
}

}  // namespace
}  // namespace quillomar::app

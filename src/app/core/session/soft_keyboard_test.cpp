#include "app/core/session/soft_keyboard.h"

#include <gtest/gtest.h>

namespace quillomar::app {
namespace {

/// Returns the events as text: "<" for a backspace, control characters for Enter and Tab, and other
/// characters unchanged.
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

TEST(SoftKeyboard, SendsOnlyTheChanges) {
    const struct {
        const char *previous, *current, *sent;
    } cases[] = {
        {"111", "111", ""},
        {"111", "11é", "<é"},
        {"111", "111a\n\t", "a\n\t"},
        // Both emojis start with the same surrogate.
        {"1ni", "1你", "<<你"},
        {"1", "1😀", "😀"},
        {"1😀", "1😁", "<<😁"},
        {"1😀", "1", "<<"},
    };
    for (const auto& one : cases) EXPECT_EQ(sent(one.previous, one.current), one.sent) << one.current;
}

TEST(SoftKeyboard, IgnoresDeletionsOfMoreThan64Characters) {
    const QString seed(100, '1');
    EXPECT_EQ(sent(seed, seed.first(36)), QString(64, '<'));
    EXPECT_EQ(sent(seed, seed.first(35) + "new"), "");
}

}  // namespace
}  // namespace quillomar::app

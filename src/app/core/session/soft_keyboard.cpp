#include "app/core/session/soft_keyboard.h"

#include <algorithm>

namespace quillomar::app {
namespace {

constexpr int kMaxBackspaces = 64;
constexpr int kEnter = 40, kBackspace = 42, kTab = 43;  // USB HID usages

bridge::InputEvent key_stroke(int usage, bridge::KeyAction action) {
    return {.kind = bridge::InputEventKind::Keyboard, .hid_usage = usage, .key_action = action};
}

bridge::InputEvent text_commit(char32_t character) {
    return {.kind = bridge::InputEventKind::Keyboard,
            .code_point = static_cast<std::int32_t>(character),
            .key_action = bridge::KeyAction::TextCommit};
}

}  // namespace

SoftKeyboardEdit diff_soft_keyboard_text(const QString& previous, const QString& current) {
    const auto end = std::ranges::mismatch(previous, current).in1;
    qsizetype same = end - previous.begin();
    const bool splits_a_pair =
        same > 0 && same < std::min(previous.size(), current.size()) && previous[same - 1].isHighSurrogate();
    if (splits_a_pair) --same;
    return {.backspaces = previous.size() - same, .inserted = current.sliced(same)};
}

std::vector<bridge::InputEvent> soft_keyboard_input(const SoftKeyboardEdit& edit) {
    if (edit.backspaces > kMaxBackspaces) return {};
    std::vector<bridge::InputEvent> events;
    const auto stroke = [&](int usage) {
        for (const auto action : {bridge::KeyAction::Down, bridge::KeyAction::Up})
            events.push_back(key_stroke(usage, action));
    };
    for (qsizetype i = 0; i < edit.backspaces; ++i) stroke(kBackspace);
    for (const char32_t character : edit.inserted.toStdU32String()) {
        if (character == '\n') {
            stroke(kEnter);
        } else if (character == '\t') {
            stroke(kTab);
        } else {
            events.push_back(text_commit(character));
        }
    }
    return events;
}

}  // namespace quillomar::app

#pragma once

#include <QString>
#include <vector>

#include "client/bridge/session_records.h"

/// Typing on a screen: a text field changes, and the remote computer gets the keys that change its text
/// alike.
namespace quillomar::app {

namespace bridge = client::bridge;

struct SoftKeyboardEdit {
    qsizetype backspaces = 0;
    QString inserted;
    bool operator==(const SoftKeyboardEdit&) const = default;
};
SoftKeyboardEdit diff_soft_keyboard_text(const QString& previous, const QString& current);

/// In the order in which they are sent; none for an edit that removes more than a person would.
std::vector<bridge::InputEvent> soft_keyboard_input(const SoftKeyboardEdit& edit);

}  // namespace quillomar::app

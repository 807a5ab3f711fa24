#pragma once

#include <QString>
#include <vector>

#include "client/bridge/session_records.h"

/// Support for on-screen keyboards, which edit a text field. Each edit is converted to key events that change
/// the text on the remote computer in the same way.
namespace quillomar::app {

namespace bridge = client::bridge;

struct SoftKeyboardEdit {
    qsizetype backspaces = 0;
    QString inserted;
    bool operator==(const SoftKeyboardEdit&) const = default;
};
SoftKeyboardEdit diff_soft_keyboard_text(const QString& previous, const QString& current);

/// Returns the events in the order to send them. Empty if the edit removes more characters than a user could
/// with a single edit.
std::vector<bridge::InputEvent> soft_keyboard_input(const SoftKeyboardEdit& edit);

}  // namespace quillomar::app

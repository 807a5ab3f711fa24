#pragma once

#include <functional>
#include <optional>

#include "app/core/common/localized_text.h"
#include "app/ui/controls/overlay.h"

namespace quillomar::app {

struct DialogAction {
    LocalizedText label = {};
    /// Called when the button is pressed. It can close the dialog with `close_overlay(content, value)` or
    /// leave it open. If empty, the primary action closes the dialog with true, and the secondary one with
    /// false.
    std::function<void()> run = {};
    bool destructive = false;
};

/// A dialog with custom content. For simple questions, use Navigator::ask().
struct AppDialog {
    LocalizedText title = {};
    QWidget* content = nullptr;  ///< owned by the dialog once it is open
    DialogAction primary = {};
    std::optional<DialogAction> secondary = {};
    bool enter_activates_primary = true;  ///< false for actions that can't be undone
    /// If false, neither Escape nor a click next to the dialog closes it. Escape still triggers a secondary
    /// action without `run`.
    bool dismissible = true;
};

/// Opens the dialog over the whole window. Its buttons are named dialog-primary and dialog-secondary. Returns
/// the value that the dialog is closed with. If the user dismisses it, the value is invalid and converts to
/// false.
QFuture<QVariant> show_app_dialog(QWidget* context, AppDialog dialog);

/// Shows a spinner on the primary button while the operation that it has started is in progress. `inside` is
/// any widget in the dialog.
void set_dialog_busy(QWidget* inside, bool busy);

}  // namespace quillomar::app

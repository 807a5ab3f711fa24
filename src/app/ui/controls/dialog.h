#pragma once

#include <functional>
#include <optional>

#include "app/core/common/words.h"
#include "app/ui/controls/layer.h"

namespace quillomar::app {

struct DialogAction {
    Words label = {};
    /// Closes the dialog by `close_layer(content, value)`, or leaves it open. Without a handler the primary
    /// action closes it with true and the secondary one with false.
    std::function<void()> run = {};
    bool destructive = false;
};

/// A dialog with a content of its own. For a plain question there is Stage::ask().
struct AppDialog {
    Words title = {};
    QWidget* content = nullptr;  ///< belongs to the dialog from now on
    DialogAction primary = {};
    std::optional<DialogAction> secondary = {};
    bool enter_activates_primary = true;  ///< false for what can't be taken back
    /// By a click beside the dialog and by Escape. A secondary action that only closes it has Escape anyway.
    bool dismissible = true;
};

/// Opens it over the whole window. Its buttons are named dialog-primary and dialog-secondary. The future has
/// the value that it is closed with, an invalid one, thus false, when it is dismissed.
QFuture<QVariant> show_app_dialog(QWidget* context, AppDialog dialog);

/// While what the primary action has begun is under way, its button turns a wheel. `inside` is what the
/// dialog shows.
void set_dialog_busy(QWidget* inside, bool busy);

}  // namespace quillomar::app

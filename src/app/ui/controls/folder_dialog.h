#pragma once

#include <QFuture>
#include <QWidget>

#include "app/core/common/localized_text.h"

namespace quillomar::app {

/// Lets the user select or create a folder on this computer. `purpose` is the dialog's title. Returns the
/// folder's path, or an empty string if the user cancels.
QFuture<QString> select_directory(QWidget* above, const LocalizedText& purpose, const QString& start = {});

}  // namespace quillomar::app

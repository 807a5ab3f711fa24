#pragma once

#include <QFuture>
#include <QWidget>

#include "app/core/common/words.h"

namespace quillomar::app {

/// Lets somebody choose a folder of this computer, or make one. `purpose` says what for. Gives its path;
/// nothing when they don't.
QFuture<QString> select_directory(QWidget* above, const Words& purpose, const QString& start = {});

}  // namespace quillomar::app

#pragma once

#include <QFuture>
#include <QWidget>

namespace quillomar::app {

/// Lets somebody choose a folder of this computer, or make one. Gives its path; nothing when they don't.
QFuture<QString> select_directory(QWidget* above, const QString& start = {});

}  // namespace quillomar::app

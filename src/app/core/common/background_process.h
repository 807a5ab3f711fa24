#pragma once

#include <QProcess>

namespace quillomar::app {

/// Creates a process that isn't stopped when the app exits, such as an installation or a browser. It deletes
/// itself when the program has ended. If the program couldn't be started, the caller deletes it.
QProcess* new_background_process();

}  // namespace quillomar::app

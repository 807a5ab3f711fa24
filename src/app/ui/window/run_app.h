#pragma once

#include <functional>

namespace quillomar::app {

class MainWindow;

/// Runs the app until it ends, and returns its exit code. Calls `watch` once the window is open.
int run_app(int count, char** arguments, const std::function<void(MainWindow&)>& watch = nullptr);

}  // namespace quillomar::app

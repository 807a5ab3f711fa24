#pragma once

#include <functional>

namespace quillomar::app {

class MainWindow;

/// `Quillomar`, from its start to its end. `watch` is called once the window is there.
int run_app(int count, char** arguments, const std::function<void(MainWindow&)>& watch = nullptr);

}  // namespace quillomar::app

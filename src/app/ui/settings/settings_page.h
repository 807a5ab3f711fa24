#pragma once

#include <QWidget>

#include "app/core/app/app.h"

namespace quillomar::app {

class SettingsPage : public QWidget {
    Q_OBJECT
 public:
    explicit SettingsPage(App& app);

 private:
    /// Opens the folder of the log file, and copies the file's path to the clipboard.
    void open_log_folder();

    App& app_;
};

}  // namespace quillomar::app

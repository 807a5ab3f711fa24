#pragma once

#include <QWidget>

#include "app/core/app/app.h"

namespace quillomar::app {

class SettingsPage : public QWidget {
    Q_OBJECT
 public:
    explicit SettingsPage(App& app);

 private:
    /// Where the log is goes to the clipboard, too.
    void open_log_folder();

    App& app_;
};

}  // namespace quillomar::app

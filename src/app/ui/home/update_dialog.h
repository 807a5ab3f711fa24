#pragma once

#include <QPointer>
#include <QWidget>

#include "app/core/app/app.h"

namespace quillomar::app {

/// The dialog about a new version, over the window as long as AccountSessionManager::required_update wants
/// it.
class UpdateDialog : public QObject {
    Q_OBJECT
 public:
    UpdateDialog(QWidget* window, App& app);

 private:
    void refresh();
    void open(const RequiredUpdate::Prompt& prompt);

    QWidget* const window_;
    App& app_;
    QPointer<QWidget> content_;
};

}  // namespace quillomar::app

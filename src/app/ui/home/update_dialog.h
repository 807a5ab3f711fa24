#pragma once

#include <QPointer>
#include <QWidget>

#include "app/core/app/app.h"

namespace quillomar::app {

/// Shows the dialog about a new version while AccountSessionManager::required_update has a prompt.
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

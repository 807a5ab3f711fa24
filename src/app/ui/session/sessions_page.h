#pragma once

#include <QStackedLayout>
#include <QWidget>
#include <map>

#include "app/core/app/app.h"

namespace quillomar::app {

class RemoteSessionView;
class SessionTabsBar;

/// The open sessions in their tabs. While one has the whole screen the tabs are out of the way.
class SessionsPage : public QWidget {
    Q_OBJECT
 public:
    explicit SessionsPage(App& app);

 protected:
    void paintEvent(QPaintEvent* event) override;

 private:
    void refresh();
    void leave();
    /// Who closes the last session is done here.
    QFuture<void> close(std::int64_t tab);

    App& app_;
    SessionTabsBar* const tabs_bar_;
    QWidget* empty_;
    QStackedLayout* const shown_;
    std::map<std::int64_t, RemoteSessionView*> views_;
};

}  // namespace quillomar::app

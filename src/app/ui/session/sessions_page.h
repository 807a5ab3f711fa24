#pragma once

#include <QStackedLayout>
#include <QWidget>
#include <map>

#include "app/core/app/app.h"

namespace quillomar::app {

class RemoteSessionView;
class SessionTabsBar;

/// The open sessions in their tabs. The tabs are hidden while a session fills the screen.
class SessionsPage : public QWidget {
    Q_OBJECT
 public:
    explicit SessionsPage(App& app);

 protected:
    void paintEvent(QPaintEvent* event) override;

 private:
    void refresh();
    void leave();
    /// Shows a notice if closing the session stops downloads.
    void report_missing_files(std::int64_t tab);
    /// Closes a session. If it was the last one, leaves the page.
    QFuture<void> close(std::int64_t tab);

    App& app_;
    SessionTabsBar* const tabs_bar_;
    QWidget* empty_;
    QStackedLayout* const shown_;
    std::map<std::int64_t, RemoteSessionView*> views_;
};

}  // namespace quillomar::app

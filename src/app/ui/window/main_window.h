#pragma once

#include <QPointer>
#include <QWidget>
#include <map>

#include "app/core/app/app.h"

namespace quillomar::app {

class NoticeBar;

/// The app's one window. It shows what the stage says.
class MainWindow : public QWidget {
    Q_OBJECT
 public:
    explicit MainWindow(App& app);

 protected:
    void paintEvent(QPaintEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;

 private:
    void refresh();
    void show_pages();
    void show_question();
    void show_notice();

    App& app_;
    std::map<Page, QWidget*> pages_;
    const Question* question_ = nullptr;  // the one that is shown
    int notice_shown_ = 0;
    QPointer<NoticeBar> notice_bar_;
};

}  // namespace quillomar::app

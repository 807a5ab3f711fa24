#include "app/ui/window/main_window.h"

#include <QPainter>

#include "app/ui/controls/notice_bar.h"
#include "app/ui/look/palette.h"
#include "app/ui/window/pages.h"
#include "app/ui/window/question_dialog.h"

namespace quillomar::app {

MainWindow::MainWindow(App& app) : app_(app) {
    setObjectName("main-window");
    setWindowTitle("Quillomar");
    setFocusPolicy(Qt::ClickFocus);  // so that no control has it when the window opens
    setAttribute(Qt::WA_OpaquePaintEvent);
    connect(&app.stage, &Stage::changed, this, &MainWindow::refresh);
    refresh();
}

void MainWindow::refresh() {
    show_pages();
    show_question();
    show_notice();
}

void MainWindow::show_pages() {
    const auto& wanted = app_.stage.pages();
    // The page that goes may be what has asked for it.
    std::erase_if(pages_, [&](const auto& shown) {
        const auto& [page, widget] = shown;
        if (std::ranges::find(wanted, page) != wanted.end()) return false;
        widget->hide();
        widget->deleteLater();
        return true;
    });
    for (const Page page : wanted) {
        QWidget*& widget = pages_[page];
        if (!widget) {
            widget = make_page(page, app_);
            widget->setParent(this);
            widget->setGeometry(rect());
            widget->lower();
        }
        widget->setVisible(page == wanted.back());
    }
}

void MainWindow::show_question() {
    const Question* const question = app_.stage.question();
    if (question == question_) return;
    question_ = question;
    if (question) show_question_dialog(this, app_.stage);
}

void MainWindow::show_notice() {
    const int number = app_.stage.notices();
    const auto& notice = app_.stage.notice();
    if (notice && number == notice_shown_) return;
    delete notice_bar_;
    notice_shown_ = notice ? number : 0;
    if (!notice) return;
    notice_bar_ = new NoticeBar(this, notice->text, notice->action);
    connect(notice_bar_, &NoticeBar::pressed, this, [this, run = notice->run] {
        app_.stage.dismiss_notice();
        if (run) run();
    });
}

void MainWindow::paintEvent(QPaintEvent*) {
    QPainter(this).fillRect(rect(), app_palette().window_background);
}

void MainWindow::resizeEvent(QResizeEvent*) {
    for (const auto& [page, widget] : pages_) widget->setGeometry(rect());
}

}  // namespace quillomar::app

#pragma once

#include <QPointer>
#include <QStyle>
#include <QTimer>
#include <QWidget>
#include <map>

#include "app/core/app/app.h"
#include "app/core/common/settings_file.h"
#include "app/ui/window/typing_guard.h"
#include "app/ui/window/window_geometry.h"

namespace quillomar::app {

class NoticeBar;

/// The app's only window. Shows the pages, dialogs and notices of the Navigator.
class MainWindow : public QWidget {
    Q_OBJECT
 public:
    explicit MainWindow(App& app);

    /// Shows the window where it was when the app last ran, if that position is still on a screen.
    void show_at_saved_position();
    void bring_to_front();
    /// Sets the icon in the window's title bar and in the list of windows.
    void show_icon();

 Q_SIGNALS:
    void painted();

 protected:
    bool event(QEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void moveEvent(QMoveEvent* event) override;
    void changeEvent(QEvent* event) override;
    void closeEvent(QCloseEvent* event) override;
    bool focusNextPrevChild(bool next) override;

 private:
    void save_position();
    void enter_full_screen();
    void leave_full_screen();
    void keep_on_screen();
    void sync_full_screen_state();

    void refresh();
    void show_pages();
    void content_changed();
    void follow_desktop_theme();
    void show_question();
    void show_notice();

    App& app_;
    SettingsFile<WindowGeometry> saved_geometry_{"window.json"};
    QTimer geometry_timer_, full_screen_timer_;
    std::vector<QRect> screens_before_session_;
    std::map<Page, QWidget*> pages_;
    Page page_ = Page::Start;             ///< the top page
    std::int64_t tab_ = 0;                ///< tab that was active last
    std::int64_t session_ = 0;            ///< the last session of that tab
    const Question* question_ = nullptr;  // the question that is shown
    int notice_shown_ = 0;
    QPointer<NoticeBar> notice_bar_;
    TypingGuard typing_guard_{this};
    QPalette theme_ = style()->standardPalette();
};

}  // namespace quillomar::app

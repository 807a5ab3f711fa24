#pragma once

#include <QAbstractButton>

#include "app/core/app/app.h"

namespace quillomar::app {

/// The tabs of the open sessions, above the video. Tabs can be dragged to another position. While the bar has
/// the focus, the keys 1 to 9 select a tab.
class SessionTabsBar : public QWidget {
    Q_OBJECT
 public:
    explicit SessionTabsBar(App& app);

 Q_SIGNALS:
    void home_pressed();
    void close_pressed(std::int64_t tab);

 protected:
    void keyPressEvent(QKeyEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

 private:
    class Chip;
    class Chips;
    SessionRegistry& sessions_;
    QAbstractButton *const home_, *const home_icon_;  // home_icon_ replaces home_ in a narrow window
    Chips* const chips_;
};

}  // namespace quillomar::app

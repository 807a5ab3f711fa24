#pragma once

#include <QAbstractButton>

#include "app/core/app/app.h"

namespace quillomar::app {

/// The open sessions side by side, above the picture. Chips can be dragged to another place, and while the
/// bar has the focus the keys 1 to 9 choose one.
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
    QAbstractButton *const home_, *const home_icon_;  // the latter where there is little room
    Chips* const chips_;
};

}  // namespace quillomar::app

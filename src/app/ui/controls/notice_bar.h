#pragma once

#include <QWidget>

#include "app/core/common/words.h"

namespace quillomar::app {

/// A text in a bar that floats at the bottom of the window, with a button if there is something to do. The
/// window shows Stage::notice() in it; pages tell by Stage::tell().
class NoticeBar : public QWidget {
    Q_OBJECT
 public:
    NoticeBar(QWidget* window, Words text, Words action = {});

 Q_SIGNALS:
    void pressed();

 protected:
    void paintEvent(QPaintEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;

 private:
    void place();
};

}  // namespace quillomar::app

#pragma once

#include <QPointer>
#include <QWidget>

#include "app/core/common/words.h"

namespace quillomar::app {

/// A text in a bar that floats at the bottom of the window, with a button, named notice-action, if there is
/// something to do. The window shows Stage::notice() in it; pages use Stage::tell().
class NoticeBar : public QWidget {
    Q_OBJECT
 public:
    NoticeBar(QWidget* window, Words text, Words action = {});
    ~NoticeBar() override;

 Q_SIGNALS:
    void pressed();

 protected:
    void paintEvent(QPaintEvent* event) override;
    bool event(QEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;

 private:
    class Shade;
    void place();

    const QPointer<QWidget> shade_;
};

}  // namespace quillomar::app

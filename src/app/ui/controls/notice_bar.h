#pragma once

#include <QPointer>
#include <QWidget>

#include "app/core/common/words.h"

namespace quillomar::app {

/// A bar that floats at the bottom of the window. It shows a text and, if `action` isn't empty, a button
/// named notice-action. The window shows Stage::notice() in it. Pages call Stage::tell() instead.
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

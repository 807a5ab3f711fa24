#pragma once

#include <QPointer>
#include <QWidget>

#include "app/core/common/localized_text.h"

namespace quillomar::app {

/// A bar that floats at the bottom of the window. It shows a text and, if `action` isn't empty, a button
/// named notice-action. The window shows Navigator::notice() in it. Pages call Navigator::show_notice()
/// instead.
class NoticeBar : public QWidget {
    Q_OBJECT
 public:
    NoticeBar(QWidget* window, LocalizedText text, LocalizedText action = {});
    ~NoticeBar() override;

 Q_SIGNALS:
    void pressed();

 protected:
    void paintEvent(QPaintEvent* event) override;
    bool event(QEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;

 private:
    class ShadowWidget;
    void place();

    const QPointer<QWidget> shadow_;
};

}  // namespace quillomar::app

#pragma once

#include <QPointer>
#include <QScrollArea>

namespace quillomar::app {

/// A row that the mouse wheel scrolls horizontally if the page is too narrow for it. There is space around
/// the content for the focus glow.
class HorizontalScrollArea : public QScrollArea {
    Q_OBJECT
 public:
    static constexpr int kMargin = 3;

    explicit HorizontalScrollArea(QWidget* content);

    /// Scrolls to this part of the content, and again whenever the content's width changes.
    void keep_visible(QWidget* part);

    QSize sizeHint() const override { return widget()->sizeHint(); }
    QSize minimumSizeHint() const override { return {0, sizeHint().height()}; }

 protected:
    bool event(QEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;

 private:
    QPointer<QWidget> visible_part_;
};

}  // namespace quillomar::app

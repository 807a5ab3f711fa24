#pragma once

#include <QLayout>
#include <QScrollArea>

#include "app/ui/look/palette.h"

namespace quillomar::app {

/// Its content scrolls up and down when it is higher than its place, with a thin handle over the right edge.
class ScrollArea : public QScrollArea {
    Q_OBJECT
 public:
    explicit ScrollArea(QWidget* content, Ink handle = &AppPalette::label_primary);

    QSize sizeHint() const override;
    int heightForWidth(int width) const override;

 protected:
    bool event(QEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;

 private:
    class Handle;
    Handle* const handle_;
};

/// The scrolling part of a page, with the padding that the window's width asks for. Its content is at most
/// `widest` pixels wide and stands in the middle.
class ScrollPage : public ScrollArea {
    Q_OBJECT
 public:
    explicit ScrollPage(QLayout* content, int widest = QWIDGETSIZE_MAX);

 protected:
    void resizeEvent(QResizeEvent* event) override;

 private:
    const int widest_;
};

/// Scrolls its page until this can be seen, as soon as it has its place there. For what a press of a button
/// brings about elsewhere on the page.
void bring_into_sight(QWidget* widget);

}  // namespace quillomar::app

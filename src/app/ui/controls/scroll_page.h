#pragma once

#include <QLayout>
#include <QScrollArea>

#include "app/ui/theme/palette.h"

namespace quillomar::app {

/// Scrolls its content vertically if the content is too high. Shows a thin handle at the right edge.
class ScrollArea : public QScrollArea {
    Q_OBJECT
 public:
    explicit ScrollArea(QWidget* content, ThemeColor handle = &AppPalette::label_primary);

    QSize sizeHint() const override;
    int heightForWidth(int width) const override;

 protected:
    bool event(QEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;

 private:
    class Handle;
    Handle* const handle_;
};

/// The scrolling part of a page. Its padding depends on the window's width. The content is centred and up to
/// `max_width` pixels wide.
class ScrollPage : public ScrollArea {
    Q_OBJECT
 public:
    explicit ScrollPage(QLayout* content, int max_width = QWIDGETSIZE_MAX);

 protected:
    void resizeEvent(QResizeEvent* event) override;

 private:
    const int max_width_;
};

/// Scrolls the page until the widget is visible, as soon as its position is known. For widgets that appear
/// after the user has pressed a button elsewhere on the page.
void ensure_visible(QWidget* widget);

}  // namespace quillomar::app

#pragma once

#include <QFuture>
#include <QPointer>
#include <QPromise>
#include <QVariant>
#include <QWidget>

#include "app/ui/look/drawing.h"
#include "app/ui/look/glide.h"

namespace quillomar::app {

/// A panel that lets a little of the blurred page through.
struct Glass {
    double radius;
    Shadow shadow;
    QColor AppPalette::*fill;
    double alpha;
    double softness;  ///< sigma of the blur
};

/// What lies above the page, such as a dialog or a popover: a panel on a child that covers the window. It
/// works without a window manager and keeps the focus inside. It is made anew each time and goes when it is
/// closed, or with the page or control that has opened it.
class Layer : public QWidget {
    Q_OBJECT
 public:
    /// Has the value that the layer is closed with, an invalid one when it is dismissed.
    QFuture<QVariant> closed() { return closed_.future(); }
    void close_with(const QVariant& value = {});

 protected:
    /// It grows from `smallest` to its size while it appears.
    Layer(QWidget* context, const Glass& glass, int milliseconds, double smallest = 1);

    /// Shows the panel, with its content, and gives it the focus.
    void open(QLayout* content);
    virtual QRect panel_place(QSize window) const = 0;
    virtual void paint_panel(QPainter& painter, const QRectF& panel);
    virtual QColor barrier() const { return Qt::transparent; }
    virtual void dismiss() { close_with(); }
    QWidget* panel() const { return panel_; }

    bool event(QEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    bool focusNextPrevChild(bool next) override;
    bool eventFilter(QObject* watched, QEvent* event) override;

 private:
    class Appearing;
    void place();
    QWidget* first_to_focus();
    QPixmap window_behind() const;

    QPromise<QVariant> closed_;
    QPointer<QWidget> focus_before_;
    const Glass glass_;
    QWidget* const panel_;
    QPixmap backdrop_;
    Glide shown_;
    const double smallest_;
    bool closing_ = false;
};

/// When the control that has the focus is being hidden or disabled, the focus waits beside it. Qt would lead
/// it to the next one, as if somebody had pressed Tab.
bool keep_focus_beside_unusable();

/// Closes the dialog or popover that a widget lies in.
void close_layer(QWidget* inside, const QVariant& value = {});

}  // namespace quillomar::app

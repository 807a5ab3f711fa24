#pragma once

#include <QFuture>
#include <QPointer>
#include <QPromise>
#include <QVariant>
#include <QWidget>

#include "app/ui/theme/animated_value.h"
#include "app/ui/theme/drawing.h"

namespace quillomar::app {

/// The look of a translucent panel, with the blurred page behind it.
struct GlassStyle {
    double radius;
    Shadow shadow;
    QColor AppPalette::* fill;
    double alpha;
    double blur_sigma;  ///< sigma of the blur
};

/// Base class for everything that opens above the page, such as dialogs and popovers: a panel on a child
/// widget that covers the window. Works without a window manager and keeps the focus inside. An overlay is
/// created each time it opens. It is deleted after it has been closed, or together with the page or control
/// that has opened it.
class Overlay : public QWidget {
    Q_OBJECT
 public:
    /// Returns the value that the overlay is closed with. The value is invalid if the user dismisses the
    /// overlay.
    QFuture<QVariant> closed() { return closed_.future(); }
    void close_with(const QVariant& value = {});

    /// Returns the dialog or popover that contains the widget, or nullptr.
    static Overlay* around(QWidget* inside);
    /// Moves the focus to a widget that has just been shown. If a dialog or popover is open above it, the
    /// widget only receives the focus when that has been closed.
    static void focus_below(QWidget* shown);

 protected:
    /// The opening animation takes this many milliseconds. The panel grows from the scale `initial_scale` to
    /// its full size.
    Overlay(QWidget* context, const GlassStyle& glass, int milliseconds, double initial_scale = 1);

    /// Shows the panel with its content. Moves the focus to the first text field, if there is one.
    void open(QLayout* content);
    virtual QRect panel_geometry(QSize window) const = 0;
    virtual void paint_panel(QPainter& painter, const QRectF& panel);
    virtual QColor dimming_colour() const { return Qt::transparent; }
    virtual void dismiss() { close_with(); }
    QWidget* panel() const { return panel_; }

    bool event(QEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    bool focusNextPrevChild(bool next) override;
    bool eventFilter(QObject* watched, QEvent* event) override;

 private:
    class FadeEffect;
    void place();
    void return_focus();
    QWidget* initial_focus_widget();
    QPixmap blurred_background() const;

    QPromise<QVariant> closed_;
    QPointer<QWidget> focus_before_;
    const GlassStyle glass_;
    QWidget* const panel_;
    QPixmap backdrop_;
    AnimatedValue shown_;
    const double initial_scale_;
    bool closing_ = false;
};

/// If the control with the focus has been hidden or disabled, moves the focus to its closest usable parent
/// and returns true. Qt would move it to the next control instead, as if the user had pressed Tab.
bool move_focus_off_unusable_control();

/// Closes the dialog or popover that contains the widget.
void close_overlay(QWidget* inside, const QVariant& value = {});

}  // namespace quillomar::app

#pragma once

#include <QBasicTimer>
#include <QPainter>
#include <QWidget>

#include "app/ui/theme/palette.h"

namespace quillomar::app {

/// Animates and draws a spinner within another widget. Repaints that widget only while it is visible and the
/// spinner turns.
class SpinnerAnimation : public QObject {
    Q_OBJECT
 public:
    explicit SpinnerAnimation(QWidget* widget) : widget_(widget) {}

    void set_spinning(bool spinning);
    void draw(QPainter& painter, const QRectF& box, const QColor& colour, double stroke = 2) const;

 protected:
    void timerEvent(QTimerEvent* event) override;

 private:
    QWidget* const widget_;
    QBasicTimer timer_;
};

/// A spinner as a separate widget. Shows that something is in progress.
class Spinner : public QWidget {
    Q_OBJECT
 public:
    explicit Spinner(const char* name = "", int side = 22, ThemeColor colour = &AppPalette::accent);

 protected:
    void paintEvent(QPaintEvent* event) override;
    void showEvent(QShowEvent* event) override;
    void hideEvent(QHideEvent* event) override;

 private:
    const ThemeColor colour_;
    SpinnerAnimation spinner_;
};

}  // namespace quillomar::app

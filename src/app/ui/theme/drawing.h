#pragma once

#include <QPainter>
#include <QPixmap>

#include "app/ui/theme/palette.h"
#include "app/ui/theme/text_style.h"

/// Functions with which all widgets draw.
namespace quillomar::app {

inline constexpr double kControlRadius = 6;
inline constexpr double kInnerRadius = 5;  ///< for parts inside a control
inline constexpr double kCardRadius = 8;
inline constexpr double kDialogRadius = 12;

/// Returns the width of a line that covers one pixel of the screen.
double hairline(const QPainter& painter);

/// Draws a rounded box. The border is inside the box. If `border_width` is 0, it is a hairline.
void draw_box(QPainter& painter, const QRectF& box, double radius, const QColor& fill,
              const QColor& border = Qt::transparent, double border_width = 0);

/// Draws a rounded box with a light tint of a colour, and a border in the same colour.
void draw_tinted_box(QPainter& painter, const QRectF& box, double radius, const QColor& colour,
                     double fill = 0.1, double edge = 0.35);

/// Tooltips and notices are dark in both themes.
inline constexpr QColor kOverlayFill{0x2C, 0x2C, 0x2E};
inline constexpr QColor kOverlayEdge{255, 255, 255, 0x26};

struct Shadow {
    double offset_y;
    double blur;
    QColor colour;
};
inline constexpr Shadow kCardShadow{1, 3, QColor(0, 0, 0, 20)};
inline constexpr Shadow kRaisedShadow{6, 18, QColor(0, 0, 0, 51)};  ///< for a card under the pointer
inline constexpr Shadow kPopoverShadow{10, 24, QColor(0, 0, 0, 51)};
inline constexpr Shadow kDialogShadow{16, 40, QColor(0, 0, 0, 64)};

/// Draws the shadow of a rounded box, outside the box. Call it in the widget that contains the box, because
/// widgets can't paint outside their bounds.
void draw_shadow(QPainter& painter, const QRectF& box, double radius, const Shadow& shadow);

/// Draws a single line of text, vertically centred in the box. If it doesn't fit, it ends with an ellipsis.
void draw_text(QPainter& painter, const QRectF& box, const QString& text, const TextStyle& type,
               const QColor& colour, Qt::Alignment alignment = Qt::AlignLeft);
double text_width(const QString& text, const TextStyle& type);

/// Draws text in as many lines as necessary, or in up to `lines` if that isn't 0. If the text is longer, it
/// ends with an ellipsis.
void draw_paragraph(QPainter& painter, const QRectF& box, const QString& text, const TextStyle& type,
                    const QColor& colour, Qt::Alignment alignment = Qt::AlignLeft, int lines = 0);
QSizeF paragraph_size(const QString& text, const TextStyle& type, double width, int lines = 0);

/// Draws an icon in the middle of the box. `icon` is a file in app/ui/theme/icons, without ".svg".
void draw_icon(QPainter& painter, const QRectF& box, const char* icon, double size, const QColor& colour);

/// Returns the app's logo, `side` pixels wide.
QPixmap app_logo_pixmap(int side);

/// Returns a blurred copy of a picture. Used behind translucent panels.
QPixmap blurred(const QPixmap& picture, double sigma);

}  // namespace quillomar::app

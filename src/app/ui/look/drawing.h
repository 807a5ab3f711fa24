#pragma once

#include <QPainter>
#include <QPixmap>

#include "app/ui/look/palette.h"
#include "app/ui/look/type.h"

/// The few functions by which everything is drawn.
namespace quillomar::app {

inline constexpr double kControlRadius = 6;
inline constexpr double kInnerRadius = 5;  ///< of what lies inside a control
inline constexpr double kCardRadius = 8;
inline constexpr double kDialogRadius = 12;

/// How wide a line is that takes one pixel of the screen.
double hairline(const QPainter& painter);

/// A rounded box. Its border lies inside; without a width it is a hairline.
void draw_box(QPainter& painter, const QRectF& box, double radius, const QColor& fill,
              const QColor& border = Qt::transparent, double border_width = 0);

/// One that stands out by a little of a colour, with an edge of the same.
void draw_tinted_box(QPainter& painter, const QRectF& box, double radius, const QColor& colour,
                     double fill = 0.1, double edge = 0.35);

/// Tips and notices are dark in both themes.
inline constexpr QColor kOverlayFill{0x2C, 0x2C, 0x2E};
inline constexpr QColor kOverlayEdge{255, 255, 255, 0x26};

struct Shadow {
    double down;
    double blur;
    QColor colour;
};
inline constexpr Shadow kCardShadow{1, 3, QColor(0, 0, 0, 20)};
inline constexpr Shadow kRaisedShadow{6, 18, QColor(0, 0, 0, 51)};  ///< of a card under the pointer
inline constexpr Shadow kPopoverShadow{10, 24, QColor(0, 0, 0, 51)};
inline constexpr Shadow kDialogShadow{16, 40, QColor(0, 0, 0, 64)};

/// The shadow of a rounded box, outside of it. Whoever holds the box paints it: a widget can't leave its
/// bounds.
void draw_shadow(QPainter& painter, const QRectF& box, double radius, const Shadow& shadow);

/// One line, cut with an ellipsis where it doesn't fit, and vertically in the middle of the box.
void draw_text(QPainter& painter, const QRectF& box, const QString& text, const Type& type,
               const QColor& colour, Qt::Alignment alignment = Qt::AlignLeft);
double text_width(const QString& text, const Type& type);

/// Text in as many lines as it takes, or at most `lines`, the last of them cut with an ellipsis.
void draw_paragraph(QPainter& painter, const QRectF& box, const QString& text, const Type& type,
                    const QColor& colour, Qt::Alignment alignment = Qt::AlignLeft, int lines = 0);
QSizeF paragraph_size(const QString& text, const Type& type, double width, int lines = 0);

/// An icon of look/icons by the name of its file, in the middle of the box.
void draw_icon(QPainter& painter, const QRectF& box, const char* icon, double size, const QColor& colour);

/// The app's own sign, so many pixels wide.
QPixmap brand_picture(int side);

/// A picture blurred, for what lies behind something translucent.
QPixmap softened(const QPixmap& picture, double sigma);

}  // namespace quillomar::app

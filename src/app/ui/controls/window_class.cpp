#include "app/ui/controls/window_class.h"

namespace quillomar::app {

QuillomarWindowClass window_class_for_width(double width) {
    if (width <= 599) return QuillomarWindowClass::Phone;
    if (width <= 959) return QuillomarWindowClass::Tablet;
    return QuillomarWindowClass::Desktop;
}

QuillomarWindowClass window_class_of(const QWidget* widget) {
    return window_class_for_width(widget->window()->width());
}

bool is_phone_width(const QWidget* widget) { return window_class_of(widget) == QuillomarWindowClass::Phone; }

QMargins page_padding(QuillomarWindowClass window_class) {
    switch (window_class) {
        case QuillomarWindowClass::Phone: return {14, 14, 14, 20};
        case QuillomarWindowClass::Tablet: return {20, 20, 20, 24};
        case QuillomarWindowClass::Desktop: break;
    }
    return {28, 28, 28, 32};
}

}  // namespace quillomar::app

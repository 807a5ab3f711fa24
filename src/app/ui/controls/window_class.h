#pragma once

#include <QMargins>
#include <QWidget>

/// Pages are laid out by the width of their window.
namespace quillomar::app {

enum class QuillomarWindowClass { Phone, Tablet, Desktop };

QuillomarWindowClass window_class_for_width(double width);
/// Of the window that holds the widget.
QuillomarWindowClass window_class_of(const QWidget* widget);
bool is_phone_width(const QWidget* widget);

/// Around a page's content.
QMargins page_padding(QuillomarWindowClass window_class);

}  // namespace quillomar::app

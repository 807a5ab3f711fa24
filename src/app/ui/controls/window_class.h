#pragma once

#include <QMargins>
#include <QWidget>

/// The layout of a page depends on the width of its window.
namespace quillomar::app {

enum class QuillomarWindowClass { Phone, Tablet, Desktop };

QuillomarWindowClass window_class_for_width(double width);
/// Returns the class of the window that contains the widget.
QuillomarWindowClass window_class_of(const QWidget* widget);
bool is_phone_width(const QWidget* widget);

/// Returns the margins around a page's content.
QMargins page_padding(QuillomarWindowClass window_class);

}  // namespace quillomar::app

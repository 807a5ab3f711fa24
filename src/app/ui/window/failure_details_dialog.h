#pragma once

#include <QFuture>
#include <QVariant>
#include <QWidget>

namespace quillomar::app {

/// A text for experts: to be read, marked and copied.
QFuture<QVariant> show_failure_details_dialog(QWidget* window, const QString& details);

}  // namespace quillomar::app

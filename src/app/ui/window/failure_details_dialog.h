#pragma once

#include <QFuture>
#include <QVariant>
#include <QWidget>

namespace quillomar::app {

/// Shows technical details, which can be selected and copied.
QFuture<QVariant> show_failure_details_dialog(QWidget* window, const QString& details);

}  // namespace quillomar::app

#pragma once

#include <QWidget>

#include "app/core/common/localized_text.h"

namespace quillomar::app {

/// Sets the widget's tooltip. Without `content`, a button's tooltip is its label.
void set_tooltip(QWidget* widget, LocalizedText content = {});

}  // namespace quillomar::app

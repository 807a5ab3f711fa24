#pragma once

#include <QWidget>

#include "app/core/common/words.h"

namespace quillomar::app {

/// Sets the widget's tooltip. Without `words`, a button's tooltip is its label.
void set_tip(QWidget* widget, Words words = {});

}  // namespace quillomar::app

#pragma once

#include <QWidget>

#include "app/core/common/words.h"

namespace quillomar::app {

/// What is told when the pointer rests on a widget. A button without words here tells its own.
void set_tip(QWidget* widget, Words words = {});

}  // namespace quillomar::app

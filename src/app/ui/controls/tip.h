#pragma once

#include <QWidget>

#include "app/core/common/words.h"

namespace quillomar::app {

/// What is told when the pointer rests on a widget. Icon buttons tell their words by themselves.
void set_tip(QWidget* widget, Words words);

}  // namespace quillomar::app

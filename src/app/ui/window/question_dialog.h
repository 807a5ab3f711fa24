#pragma once

#include "app/core/common/navigator.h"

class QWidget;

namespace quillomar::app {

/// Shows the navigator's question, and passes the user's answer to the navigator.
void show_question_dialog(QWidget* window, Navigator& navigator);

}  // namespace quillomar::app

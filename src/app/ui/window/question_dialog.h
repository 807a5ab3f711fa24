#pragma once

#include "app/core/common/stage.h"

class QWidget;

namespace quillomar::app {

/// Shows the stage's question and gives it the answer.
void show_question_dialog(QWidget* window, Stage& stage);

}  // namespace quillomar::app

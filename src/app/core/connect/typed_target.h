#pragma once

#include "app/core/common/words.h"

namespace quillomar::app {

/// What is wrong with a target that somebody has typed, before anybody is asked about it: no words, nothing.
Words typed_target_problem(const QString& typed, bool signed_in);

}  // namespace quillomar::app

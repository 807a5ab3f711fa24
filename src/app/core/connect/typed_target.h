#pragma once

#include "app/core/common/localized_text.h"

namespace quillomar::app {

/// Returns what is wrong with a typed target, before any request is sent. Empty if it seems valid.
LocalizedText typed_target_problem(const QString& typed, bool signed_in);

}  // namespace quillomar::app

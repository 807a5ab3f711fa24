#pragma once

#include <QString>

namespace quillomar::app {

/// Returns an initial password for another user: 17 characters, hard to guess and easy to read out.
QString generate_initial_password();

}  // namespace quillomar::app

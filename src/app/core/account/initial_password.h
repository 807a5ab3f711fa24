#pragma once

#include <QString>

namespace quillomar::app {

/// A first password for somebody else: 17 characters that are hard to guess and easy to read out.
QString generate_initial_password();

}  // namespace quillomar::app

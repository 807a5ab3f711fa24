#pragma once

#include <string>

namespace quillomar::host {

/// Writes a last line to standard error before the process exits. Blocks for up to 2 seconds, because the
/// process that reads the log may hang.
void log_line_bounded(std::string text);

}  // namespace quillomar::host

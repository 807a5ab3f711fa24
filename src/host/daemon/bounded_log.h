#pragma once

#include <string>

namespace quillomar::host {

/// Writes a last line to standard error before the process ends. Waits 2 seconds at most: what reads the log
/// may be stuck, and the process must end all the same.
void log_line_bounded(std::string text);

}  // namespace quillomar::host

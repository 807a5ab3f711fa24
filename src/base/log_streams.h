#pragma once

#include <string>

namespace quillomar::base {

/// After this call, printing to standard output and standard error never fails or blocks, even if the reader
/// of the log hangs or is gone, or the disk is full. Output that can't be written immediately is dropped.
void detach_from_log_readers();

/// After this call, each line on standard output and standard error starts with the time. For programs whose
/// logs have no timestamps otherwise. Call detach_from_log_readers() first.
void date_log_lines();
/// After this call, indented lines on standard error are written to this descriptor instead, which must
/// remain open. Call detach_from_log_readers() first.
void write_indented_lines_to(int descriptor);
/// Returns the same beginning for a line that is written directly to a log file: the time and a space, or an
/// empty string without date_log_lines().
std::string log_line_start();

}  // namespace quillomar::base

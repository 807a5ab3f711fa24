#pragma once

#include <string>

namespace quillomar::base {

/// From now on, printing on standard output and standard error neither fails nor waits: whoever reads the log
/// may be stuck or gone, and its disk may be full, but the program goes on. What can't be written at once is
/// left out.
void detach_from_log_readers();

/// Each line that is printed on standard error from now on begins with the time. For a program whose log has
/// no other; detach_from_log_readers() comes first.
void date_log_lines();
/// What a line that goes past the stream begins with: the time and a blank, or nothing while lines have none.
std::string log_line_start();

}  // namespace quillomar::base

#pragma once

namespace quillomar::base {

/// From now on, printing on standard output and standard error neither fails nor waits: whoever reads the log
/// may be stuck or gone, and its disk may be full, but the program goes on. What can't be written at once is
/// left out.
void detach_from_log_readers();

}  // namespace quillomar::base

#pragma once

#include <sys/types.h>

namespace quillomar::base {

/// Allows this process to open as many files as the system permits. Sockets count as files, too, and the
/// usual limit of 1024 can be reached.
void raise_open_file_limit();

/// Restores the limit from before raise_open_file_limit() for a child process, or for this one if it is about
/// to run another program. Programs that use select() fail with more than 1024 open files.
void restore_open_file_limit(pid_t process = 0);

}  // namespace quillomar::base

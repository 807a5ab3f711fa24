#include "base/debug_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/files.h"

namespace quillomar::base {

void append_to_debug_file(const std::filesystem::path& path, std::string_view text) {
    // O_NONBLOCK prevents that a named pipe at this path blocks the caller.
    const auto file = open_file(path, O_WRONLY | O_APPEND | O_CREAT | O_NOFOLLOW | O_NONBLOCK, 0600);
    struct stat status{};
    if (!file || ::fstat(file->get(), &status) != 0) return;
    if (!S_ISREG(status.st_mode) || status.st_uid != ::geteuid()) return;
    (void)write_all(*file, bytes_of(text));
}

}  // namespace quillomar::base

#include "host/service/agent_logs.h"

#include <fcntl.h>
#include <unistd.h>

#include "base/environment.h"
#include "base/files.h"
#include "base/log_streams.h"

namespace quillomar::host {
namespace {

namespace fs = std::filesystem;

constexpr std::uintmax_t kMaxLogSize = 32 << 20;

int session_log = -1;  ///< never closed, because threads print until the process exits

bool prints_to(int stream, const fs::path& file) {
    const base::FileDescriptor printed(::fcntl(stream, F_DUPFD_CLOEXEC, 0));
    return printed && base::is_at(printed, file);
}

}  // namespace

std::optional<fs::path> agent_log_folder() {
    const auto state = base::state_folder();
    return state ? std::optional(*state / "logs") : std::nullopt;
}

bool prints_to_agent_log() {
    const auto folder = agent_log_folder();
    return folder && prints_to(STDERR_FILENO, *folder / kErrorLog);
}

void separate_session_log() {
    auto file = base::open_file(*agent_log_folder() / kSessionLog, O_WRONLY | O_CREAT | O_APPEND, 0666);
    if (!file) return;
    session_log = ::fcntl(file->get(), F_DUPFD_CLOEXEC, 0);
    base::write_indented_lines_to(session_log);
}

void limit_agent_logs() {
    const auto folder = agent_log_folder();
    if (!folder) return;
    limit_log(STDOUT_FILENO, *folder / kOutputLog, kMaxLogSize);
    limit_log(STDERR_FILENO, *folder / kErrorLog, kMaxLogSize);
    limit_log(session_log, *folder / kSessionLog, kMaxLogSize);
}

void limit_log(int stream, const fs::path& file, std::uintmax_t max_size) {
    std::error_code error;
    const std::uintmax_t length = fs::file_size(file, error);
    if (error || length <= max_size) return;
    if (!prints_to(stream, file)) return;

    const fs::path old = file.string() + ".old";
    fs::rename(file, old, error);
    if (error) return;
    if (const auto next = base::open_file(file, O_WRONLY | O_CREAT | O_APPEND, 0666)) {
        ::dup2(next->get(), stream);
    } else {
        fs::rename(old, file, error);  // continue with the old file until a new one can be created
    }
}

}  // namespace quillomar::host

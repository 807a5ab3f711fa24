#include "host/service/program_update.h"

#include <unistd.h>

#include <utility>
#include <vector>

#include "base/files.h"
#include "base/open_file_limit.h"

namespace quillomar::host {
namespace {

namespace fs = std::filesystem;

constexpr Duration kPollInterval = 2s;
constexpr std::size_t kMaxCommandSize = 1 << 20;

fs::file_time_type written_at(const fs::path& program) {
    std::error_code missing;
    return fs::last_write_time(program, missing);
}

}  // namespace

ProgramUpdate::ProgramUpdate(fs::path program)
    : program_(std::move(program)), running_(written_at(program_)), found_(running_) {}

bool ProgramUpdate::available(Instant now) {
    if (now < next_check_) return false;
    next_check_ = now + kPollInterval;
    const auto written = written_at(program_);
    const bool settled = std::exchange(found_, written) == written;
    return settled && written != running_ &&
           written != fs::file_time_type::min();  // returned if the file doesn't exist
}

std::string ProgramUpdate::restart_with_update() const {
    auto command = base::read_text_file("/proc/self/cmdline", kMaxCommandSize);
    if (!command) return "cannot read how it was called: " + command.error().message();
    std::vector<char*> arguments;
    for (std::size_t begin = 0; begin < command->size(); begin = command->find('\0', begin) + 1)
        arguments.push_back(&(*command)[begin]);
    arguments.push_back(nullptr);
    base::restore_open_file_limit();
    ::execv(program_.c_str(), arguments.data());
    return "cannot run " + program_.string() + ": " + base::IoError::last().message();
}

}  // namespace quillomar::host

#pragma once

#include <filesystem>
#include <string>

#include "base/clock.h"
#include "base/executable_path.h"

namespace quillomar::host {

/// Detects that an update has replaced this program's file, and restarts the process with the new one.
class ProgramUpdate {
 public:
    explicit ProgramUpdate(std::filesystem::path program = base::executable_path());

    /// Returns true if there is a new program. Checks the file every two seconds, and ignores it while it is
    /// still being written.
    bool available(Instant now);
    /// Replaces this process with the new program, with the same arguments. Returns only if that fails, with
    /// the reason.
    std::string restart_with_update() const;

 private:
    const std::filesystem::path program_;
    const std::filesystem::file_time_type running_;
    std::filesystem::file_time_type found_;
    Instant next_check_;
};

}  // namespace quillomar::host

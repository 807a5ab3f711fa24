#pragma once

#include <filesystem>
#include <string>

#include "base/clock.h"
#include "base/own_program.h"

namespace quillomar::host {

/// Sees that an update has replaced this program's file, and lets the new program go on in its place.
class ProgramUpdate {
 public:
    explicit ProgramUpdate(std::filesystem::path program = base::own_program());

    /// Looks at the file every two seconds. One that has changed in between may still be written.
    bool arrived(Instant now);
    /// Becomes the new program, called as this one was. Returns only when that fails, with the reason.
    std::string take_over() const;

 private:
    const std::filesystem::path program_;
    const std::filesystem::file_time_type running_;
    std::filesystem::file_time_type found_;
    Instant next_look_;
};

}  // namespace quillomar::host

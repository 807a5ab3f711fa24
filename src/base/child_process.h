#pragma once

#include <sys/types.h>

#include <expected>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/file_descriptor.h"
#include "base/io_error.h"

namespace quillomar::base {

/// The result of a program.
struct ExitStatus {
    int raw;  ///< value from waitpid()

    bool success() const { return raw == 0; }
    /// Returns std::nullopt if the program was ended by a signal.
    std::optional<int> code() const;
    /// Returns "exit status: 1" or "signal: 9".
    std::string text() const;
};

/// Files that replace the standard streams. Output is appended to them.
struct ChildStreams {
    std::optional<std::filesystem::path> input = {}, output = {}, errors = {};
    bool pipe_output = false;  ///< makes the output available in ChildProcess::output()
};

/// A running program. The destructor doesn't end it. Call wait() or exited() after its end, so that the
/// system can release its process id.
class ChildProcess {
 public:
    /// `command` is the program's name or path, followed by its arguments. Without `environment`
    /// ("KEY=VALUE"), the program inherits this process's variables. It starts with the default handling of
    /// signals, even of those that this process ignores or blocks.
    static std::expected<ChildProcess, IoError> start(
        const std::vector<std::string>& command, const ChildStreams& streams = {},
        const std::optional<std::vector<std::string>>& environment = std::nullopt);

    pid_t id() const { return id_; }
    /// Returns a descriptor that becomes readable when the program has ended.
    int descriptor() const { return ended_.get(); }
    const FileDescriptor& output() const { return output_; }
    /// Returns std::nullopt while the program is still running.
    std::optional<ExitStatus> exited();
    ExitStatus wait();
    void signal(int number) const;

 private:
    pid_t id_ = 0;
    FileDescriptor ended_;
    FileDescriptor output_;
    std::optional<ExitStatus> status_;
};

}  // namespace quillomar::base

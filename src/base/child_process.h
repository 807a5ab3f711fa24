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

/// How a program ended.
struct ExitStatus {
    int raw;  ///< as waitpid() gives it

    bool success() const { return raw == 0; }
    /// None after a signal.
    std::optional<int> code() const;
    /// "exit status: 1" or "signal: 9".
    std::string text() const;
};

/// Files in place of this process's own streams. What the program writes is appended to them.
struct ChildStreams {
    std::optional<std::filesystem::path> input = {}, output = {}, errors = {};
    bool pipe_output = false;  ///< into ChildProcess::output()
};

/// A program that runs beside this one. It outlives its object, unless somebody kills it; only wait() and
/// exited() tell the system that it can be forgotten.
class ChildProcess {
 public:
    /// `command` begins with the program's name, or its path. Without `environment` ("KEY=VALUE") it gets
    /// this process's own. Signals that are ignored or held back here reach it all the same.
    static std::expected<ChildProcess, IoError> start(
        const std::vector<std::string>& command, const ChildStreams& streams = {},
        const std::optional<std::vector<std::string>>& environment = std::nullopt);

    pid_t id() const { return id_; }
    /// Has something to read once the program has ended.
    int descriptor() const { return ended_.get(); }
    const FileDescriptor& output() const { return output_; }
    /// Nothing while it runs.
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

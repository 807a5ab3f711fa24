#pragma once

#include <sys/types.h>

#include <deque>
#include <optional>
#include <string>
#include <vector>

#include "base/file_descriptor.h"
#include "base/guarded.h"
#include "base/thread.h"

namespace quillomar::e2e {

/// Returns the text after `name` in a line, up to the next space.
std::string value_after(std::string_view name, std::string_view line);

/// Returns the processor time that a process has used on all its threads.
Duration processor_time(pid_t process);

/// Runs another program during the object's lifetime, and communicates with it in lines. Logs how it has
/// ended if that was not a success.
class Program {
 public:
    /// Standard output and standard error are read together.
    explicit Program(const std::vector<std::string>& command);
    ~Program();

    void send_line(const std::string& line) const;
    /// Returns std::nullopt if no line arrives in time, or if the program has ended.
    std::optional<std::string> next_line(Duration timeout = 30s);
    /// Skips lines until one contains this text, and returns it.
    std::optional<std::string> line_with(std::string_view text, Duration timeout = 30s);
    /// Returns the program's output so far, including lines that have been read.
    std::string transcript() const;

    pid_t id() const { return id_; }
    /// Kills the program without giving it a chance to clean up.
    void kill();
    /// Closes the program's input, and waits until it exits.
    void finish();

 private:
    struct Output {
        std::deque<std::string> unread;
        std::string transcript;
        bool ended = false;
    };
    void listen();
    void wait(int sent_signal = 0);

    const std::string name_;
    pid_t id_ = 0;
    base::FileDescriptor input_, output_;
    base::Guarded<Output> collected_;
    base::Thread listener_;
};

}  // namespace quillomar::e2e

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

/// What follows `name` in a line, up to the next space.
std::string word_after(std::string_view name, std::string_view line);

/// What a process, with all its threads, has taken of the processors' time.
Duration processor_time(pid_t process);

/// Another program that runs beside this one, for as long as the object lives. It is spoken to in lines.
class Program {
 public:
    /// Both its output and its errors count as what it says.
    explicit Program(const std::vector<std::string>& command);
    ~Program();

    void tell(const std::string& line) const;
    /// Nothing: none has come in time, or the program has ended.
    std::optional<std::string> next_line(Duration patience = 30s);
    /// The next line with this text in it; those before it are passed over.
    std::optional<std::string> line_with(std::string_view text, Duration patience = 30s);
    /// Everything that it has said, whoever has read it.
    std::string transcript() const;

    pid_t id() const { return id_; }
    /// It gets no chance to say goodbye.
    void kill();
    /// It learns that there is nothing more to come, and ends by itself.
    void finish();

 private:
    struct Output {
        std::deque<std::string> unread;
        std::string transcript;
        bool ended = false;
    };
    void listen();
    void wait();

    pid_t id_ = 0;
    base::FileDescriptor input_, output_;
    base::Guarded<Output> said_;
    base::Thread listener_;
};

}  // namespace quillomar::e2e

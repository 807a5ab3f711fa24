#pragma once

#include <sys/epoll.h>

#include <expected>
#include <optional>
#include <span>
#include <unordered_map>
#include <vector>

#include "base/clock.h"
#include "base/file_descriptor.h"
#include "base/io_error.h"

namespace quillomar::base {

/// Waits for many descriptors of which few are ready at a time: its cost doesn't grow with their number.
class Poller {
 public:
    struct Ready {
        std::uint64_t token;
        bool input;   ///< there is something to read, or the descriptor has failed
        bool output;  ///< there is room to write
    };

    /// Ends the process when the system has no descriptor left.
    Poller();
    /// The same for whoever can do without.
    static std::expected<Poller, IoError> create();

    /// Says what the descriptor is waited for from now on, under which token; nothing at all is fine too.
    void watch(int fd, std::uint64_t token, bool input, bool output);
    /// Before the descriptor is closed.
    void forget(int fd) { watch(fd, 0, false, false); }

    /// What is ready, until the next call; nothing when the deadline passes first.
    std::span<const Ready> wait(Instant deadline);

 private:
    explicit Poller(FileDescriptor epoll) : epoll_(std::move(epoll)) {}

    FileDescriptor epoll_;
    std::unordered_map<int, std::uint32_t> watched_;
    std::vector<Ready> ready_;
};

}  // namespace quillomar::base

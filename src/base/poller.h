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

/// Waits for many descriptors. The cost depends only on the number of ready ones.
class Poller {
 public:
    struct Ready {
        std::uint64_t token;
        bool input;   ///< readable, or failed
        bool output;  ///< writable
    };

    /// Ends the process if the system has no file descriptors left.
    Poller();
    /// Like the constructor, but returns an error instead of ending the process.
    static std::expected<Poller, IoError> create();

    /// Sets the events to wait for. Both `input` and `output` may be false.
    void watch(int fd, std::uint64_t token, bool input, bool output);
    /// Call this before the descriptor is closed.
    void forget(int fd) { watch(fd, 0, false, false); }

    /// Blocks until a descriptor is ready. Returns an empty list if the deadline has passed. The result is
    /// valid until the next call.
    std::span<const Ready> wait(Instant deadline);

 private:
    explicit Poller(FileDescriptor epoll) : epoll_(std::move(epoll)) {}

    FileDescriptor epoll_;
    std::unordered_map<int, std::uint32_t> watched_;
    std::vector<Ready> ready_;
};

}  // namespace quillomar::base

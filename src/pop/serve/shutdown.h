#pragma once

#include <atomic>

#include "base/poll.h"

namespace quillomar::pop {

/// Tells the receive loop to end. Nothing takes it back.
class Shutdown {
 public:
    /// Safe from any thread and from a signal handler.
    void request() noexcept {
        requested_ = true;
        waker_.wake();
    }
    bool requested() const noexcept { return requested_; }
    /// Readable from the request on, for base::wait_for_input().
    int fd() const { return waker_.fd(); }

 private:
    std::atomic<bool> requested_ = false;
    base::Waker waker_;
};

}  // namespace quillomar::pop

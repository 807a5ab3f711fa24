#pragma once

#include <atomic>

#include "base/poll.h"

namespace quillomar::pop {

/// Requests the end of the receive loop. The request can't be revoked.
class Shutdown {
 public:
    /// Thread-safe. Can be called in a signal handler.
    void request() noexcept {
        requested_ = true;
        waker_.wake();
    }
    bool requested() const noexcept { return requested_; }
    /// Returns a descriptor that is readable after the request, for base::wait_for_input().
    int fd() const { return waker_.fd(); }

 private:
    std::atomic<bool> requested_ = false;
    base::Waker waker_;
};

}  // namespace quillomar::pop

#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>

#include "base/thread.h"

namespace quillomar::client::bridge {

/// A thread pool that grows as needed. Every call gets a thread immediately, so a call that blocks doesn't
/// delay others.
class CallThreadPool {
 public:
    using Work = std::move_only_function<void()>;

    static CallThreadPool& instance();

    /// Runs `work` on an idle or new thread. Returns an error, and discards `work`, if no thread can be
    /// started.
    Outcome<base::IoError> run(Work work);
    /// Like run(), but runs after all work that was passed to this function before. Runs `work` on the
    /// calling thread if no thread can be started.
    void run_in_order(Work work);

 private:
    struct Ordered {
        std::deque<Work> waiting;
        bool running = false;
    };
    void work_on();
    void run_ordered();

    std::mutex pool_lock_;
    std::condition_variable arrival_;  ///< wakes a single thread, because calls are frequent
    std::deque<Work> waiting_;         ///< at most as many as there are idle threads
    std::size_t idle_ = 0;
    base::Guarded<Ordered> ordered_;
};

}  // namespace quillomar::client::bridge

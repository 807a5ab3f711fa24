#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>

#include "base/thread.h"

namespace quillomar::client::bridge {

/// Runs calls, each on a thread that has nothing else to do: one that waits for a minute holds up no other.
class CallThreads {
 public:
    using Work = std::move_only_function<void()>;

    static CallThreads& of_process();

    /// Fails when there is no thread to be had; the work is then gone.
    Outcome<base::IoError> run(Work work);
    /// The same, after the work that was given here before; here and now when there is no thread.
    void run_in_order(Work work);

 private:
    struct Ordered {
        std::deque<Work> waiting;
        bool running = false;
    };
    void work_on();
    void run_ordered();

    std::mutex free_lock_;
    std::condition_variable arrival_;  ///< wakes one thread: calls are made all the time
    std::deque<Work> waiting_;         ///< never more than threads are idle
    std::size_t idle_ = 0;
    base::Guarded<Ordered> ordered_;
};

}  // namespace quillomar::client::bridge

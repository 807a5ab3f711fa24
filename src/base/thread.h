#pragma once

#include <functional>
#include <memory>
#include <stop_token>
#include <string>
#include <thread>

#include "base/guarded.h"
#include "base/io_error.h"
#include "base/result.h"

namespace quillomar::base {

/// A named thread that is told to stop and joined when its owner goes. An exception that leaves its body ends
/// the process with a line on standard error that names the thread.
///
/// Hand the token on to what the body waits in: Channel, wait_for_input(), sleep_until(). A stop ends them.
class Thread {
 public:
    using Body = std::move_only_function<void()>;
    using StoppableBody = std::move_only_function<void(std::stop_token)>;

    Thread() = default;
    /// Fails when the system has no thread left to give; `body` is then destroyed without having run.
    static std::expected<Thread, IoError> start(std::string name, StoppableBody body);
    /// For a body that hears of its end in another way, or ends by itself.
    static std::expected<Thread, IoError> start(std::string name, Body body);
    ~Thread() { end(); }
    Thread(Thread&&) noexcept = default;
    /// Stops the thread that this one owned before, and waits for it.
    Thread& operator=(Thread&& other) noexcept;

    void request_stop() { stop_.request_stop(); }
    /// Waits until the thread has ended; returns at once when there is none, or it was waited for already.
    void join();
    /// The same until the deadline; false when the thread is still running then.
    bool join_until(Instant deadline);
    /// Lets the thread run on without an owner.
    void detach();
    /// True once the body has returned, and when there is no thread: join() doesn't wait then.
    bool finished() const { return finished_ == nullptr || finished_->get(); }

 private:
    void end();

    std::stop_source stop_{std::nostopstate};
    std::thread thread_;
    std::shared_ptr<Guarded<bool>> finished_;
};

}  // namespace quillomar::base

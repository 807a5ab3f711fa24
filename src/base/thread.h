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

/// A named thread. Its destructor requests a stop and joins it. An exception that leaves the body ends the
/// process and logs the name of the thread.
///
/// Pass the stop token to the functions in which the body blocks, such as those of Channel, wait_for_input()
/// and sleep_until(). A stop request ends them.
class Thread {
 public:
    using Body = std::move_only_function<void()>;
    using StoppableBody = std::move_only_function<void(std::stop_token)>;

    Thread() = default;
    /// Starts a thread. Returns an error if the system has too many threads; `body` is then destroyed without
    /// being called.
    static std::expected<Thread, IoError> start(std::string name, StoppableBody body);
    /// For bodies that are stopped in another way, or end on their own.
    static std::expected<Thread, IoError> start(std::string name, Body body);
    ~Thread() { end(); }
    Thread(Thread&&) noexcept = default;
    /// Stops and joins the thread that this object has owned before.
    Thread& operator=(Thread&& other) noexcept;

    void request_stop() { stop_.request_stop(); }
    /// Blocks until the thread has ended. Returns immediately if there is no thread, or if it was joined
    /// already.
    void join();
    /// Like join(), but gives up at the deadline. Returns false if the thread is still running then.
    bool join_until(Instant deadline);
    /// Releases the thread, which continues to run.
    void detach();
    /// Returns true if join() wouldn't block: the body has returned, or there is no thread.
    bool finished() const { return finished_ == nullptr || finished_->get(); }

 private:
    void end();

    std::stop_source stop_{std::nostopstate};
    std::thread thread_;
    std::shared_ptr<Guarded<bool>> finished_;
};

}  // namespace quillomar::base

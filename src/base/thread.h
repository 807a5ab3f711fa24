#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <string>
#include <thread>

#include "base/io_error.h"
#include "base/result.h"

namespace quillomar::base {

/// A named thread that is joined when its owner goes. An exception that leaves its body ends the process with
/// a line on standard error that names the thread.
class Thread {
 public:
    Thread() = default;
    /// Fails when the system has no thread left to give; `body` is then destroyed without having run.
    static std::expected<Thread, IoError> start(std::string name, std::move_only_function<void()> body);
    ~Thread() { join(); }
    Thread(Thread&&) noexcept = default;
    /// Waits for the thread that this one owned before.
    Thread& operator=(Thread&& other) noexcept;

    /// Waits until the thread has ended; returns at once when there is none, or it was waited for already.
    void join();
    /// Lets the thread run on without an owner.
    void detach();
    /// True once the body has returned, and when there is no thread: join() doesn't wait then.
    bool finished() const { return finished_ == nullptr || *finished_; }

 private:
    std::thread thread_;
    std::shared_ptr<std::atomic<bool>> finished_;
};

}  // namespace quillomar::base

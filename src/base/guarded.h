#pragma once

#include <condition_variable>
#include <mutex>
#include <utility>

#include "base/clock.h"

namespace quillomar::base {

/// Combines a value with its mutex. Threads can also wait for changes of the value.
///
/// Functions that are passed to read() and change() hold the lock, so they must not block.
template <typename T>
class Guarded {
 public:
    Guarded() = default;
    explicit Guarded(T value) : value_(std::move(value)) {}

    template <typename Read>
    auto read(Read&& read) const {
        std::lock_guard lock(value_lock_);
        return read(value_);
    }
    /// Changes the value and wakes all threads in wait_until().
    template <typename Change>
    auto change(Change&& change) {
        std::lock_guard lock(value_lock_);
        changed_.notify_all();  // they continue when the lock is released
        return change(value_);
    }
    /// Calls `ask` now and after each change, until it returns a value that converts to true or the deadline
    /// has passed. Returns the last result.
    template <typename Ask>
    auto wait_until(Instant deadline, Ask&& ask) {
        std::unique_lock lock(value_lock_);
        while (true) {
            auto answer = ask(value_);
            if (answer || base::monotonic_now() >= deadline) return answer;
            changed_.wait_until(lock, deadline);
        }
    }

    T get() const {
        return read([](const T& value) { return value; });
    }
    void set(T value) {
        change([&](T& old) { std::swap(old, value); });  // destroys the old value after the lock is released
    }

 private:
    mutable std::mutex value_lock_;
    std::condition_variable changed_;
    T value_{};
};

}  // namespace quillomar::base

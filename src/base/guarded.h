#pragma once

#include <condition_variable>
#include <mutex>
#include <utility>

#include "base/clock.h"

namespace quillomar::base {

/// A value that several threads use, one at a time, and that a thread can wait for.
///
/// What is called with the value holds the lock: it copies or changes a little and never waits.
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
    /// Wakes everyone who waits for a change.
    template <typename Change>
    auto change(Change&& change) {
        std::lock_guard lock(value_lock_);
        changed_.notify_all();  // they run once the lock is free
        return change(value_);
    }
    /// Asks again after each change until the answer counts as true or the deadline has passed, and gives the
    /// last answer.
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
        change([&](T& old) { std::swap(old, value); });  // the old one goes outside the lock
    }

 private:
    mutable std::mutex value_lock_;
    std::condition_variable changed_;
    T value_{};
};

}  // namespace quillomar::base

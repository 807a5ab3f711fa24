#pragma once

#include <condition_variable>
#include <deque>
#include <limits>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>

#include "base/poll.h"

namespace quillomar::base {

enum class Sent { Ok, Full, Closed };

/// A queue from any number of threads to one. Give it a capacity wherever a peer can fill it.
///
/// Both sides hold the same Channel, usually in a std::shared_ptr. Whoever ends first calls close(): from
/// then on nothing more goes in, and the receiver still gets what is in it. A stop ends a wait as a deadline
/// does.
template <typename T>
class Channel {
 public:
    explicit Channel(std::size_t capacity = std::numeric_limits<std::size_t>::max()) : capacity_(capacity) {}
    Channel(const Channel&) = delete;
    Channel& operator=(const Channel&) = delete;

    /// Waits while the channel is full; false when it is closed. `value` is moved from only when it went in.
    bool send(T&& value) {
        std::unique_lock lock(queue_lock_);
        room_.wait(lock, [&] { return closed_ || queue_.size() < capacity_; });
        return put(std::move(value)) == Sent::Ok;
    }
    /// Never waits. `value` is moved from only when it went in.
    Sent try_send(T&& value) {
        std::lock_guard lock(queue_lock_);
        return put(std::move(value));
    }

    /// The next value; nothing once the channel is closed and empty, or the stop comes.
    std::optional<T> recv(const std::stop_token& stop = {}) {
        return take_after(stop, [&](auto& lock, auto&& over) { arrival_.wait(lock, over); });
    }
    /// The next value; nothing when none comes until the deadline, or none will come: finished() tells which.
    std::optional<T> recv_until(Instant deadline, const std::stop_token& stop = {}) {
        if (deadline <= monotonic_now()) return try_recv();  // the system takes its time even for no wait
        return take_after(stop, [&](auto& lock, auto&& over) { arrival_.wait_until(lock, deadline, over); });
    }
    /// The next value if there is one.
    std::optional<T> try_recv() {
        std::lock_guard lock(queue_lock_);
        return take();
    }

    void close() {
        std::lock_guard lock(queue_lock_);
        closed_ = true;
        arrival_.notify_all();
        room_.notify_all();
        if (waker_) waker_->wake();
    }

    /// True when the channel is closed and empty, so nothing will ever come out.
    bool finished() const {
        std::lock_guard lock(queue_lock_);
        return closed_ && queue_.empty();
    }
    bool closed() const {
        std::lock_guard lock(queue_lock_);
        return closed_;
    }
    std::size_t size() const {
        std::lock_guard lock(queue_lock_);
        return queue_.size();
    }

    /// For a receiver that waits for sockets too: each value that goes in, and the end, wakes its
    /// wait_for_input().
    void wakes(std::shared_ptr<const Waker> waker) {
        std::lock_guard lock(queue_lock_);
        waker_ = std::move(waker);
        if (waker_ && (closed_ || !queue_.empty())) waker_->wake();
    }

 private:
    Sent put(T&& value) {
        if (closed_) return Sent::Closed;
        if (queue_.size() >= capacity_) return Sent::Full;
        queue_.push_back(std::move(value));
        arrival_.notify_one();
        if (waker_) waker_->wake();
        return Sent::Ok;
    }

    template <typename Wait>
    std::optional<T> take_after(const std::stop_token& stop, Wait&& wait) {
        const std::stop_callback wake(stop, [&] {
            std::lock_guard lock(queue_lock_);
            arrival_.notify_all();
        });
        std::unique_lock lock(queue_lock_);
        wait(lock, [&] { return closed_ || !queue_.empty() || stop.stop_requested(); });
        return take();
    }

    std::optional<T> take() {
        if (queue_.empty()) return std::nullopt;
        std::optional<T> value(std::move(queue_.front()));
        queue_.pop_front();
        room_.notify_one();
        return value;
    }

    const std::size_t capacity_;
    mutable std::mutex queue_lock_;
    std::condition_variable arrival_;
    std::condition_variable room_;
    std::deque<T> queue_;
    bool closed_ = false;
    std::shared_ptr<const Waker> waker_;
};

}  // namespace quillomar::base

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

/// A queue from any number of threads to one receiver. Set a capacity wherever a peer can fill the queue.
///
/// Both sides share the channel, usually with a std::shared_ptr. Either side can call close(): afterwards, no
/// values can be added, but the receiver still gets the remaining ones. A stop request ends a blocking call
/// like a deadline.
template <typename T>
class Channel {
 public:
    explicit Channel(std::size_t capacity = std::numeric_limits<std::size_t>::max()) : capacity_(capacity) {}
    Channel(const Channel&) = delete;
    Channel& operator=(const Channel&) = delete;

    /// Adds a value. Blocks while the channel is full. Returns false if it is closed; `value` is then
    /// unchanged.
    bool send(T&& value) {
        std::unique_lock lock(queue_lock_);
        room_.wait(lock, [&] { return closed_ || queue_.size() < capacity_; });
        return put(std::move(value)) == Sent::Ok;
    }
    /// Like send(), but doesn't block. Moves `value` only on success.
    Sent try_send(T&& value) {
        std::lock_guard lock(queue_lock_);
        return put(std::move(value));
    }

    /// Returns the next value. Blocks until there is one. Returns std::nullopt if the channel is closed and
    /// empty, or if a stop is requested.
    std::optional<T> recv(const std::stop_token& stop = {}) {
        return take_after(stop, [&](auto& lock, auto&& over) { arrival_.wait(lock, over); });
    }
    /// Like recv(), but blocks only until the deadline. If the result is std::nullopt, finished() shows
    /// whether more values can follow.
    std::optional<T> recv_until(Instant deadline, const std::stop_token& stop = {}) {
        if (deadline <= monotonic_now()) return try_recv();  // wait_until() would block briefly all the same
        return take_after(stop, [&](auto& lock, auto&& over) { arrival_.wait_until(lock, deadline, over); });
    }
    /// Returns the next value, or std::nullopt if there is none. Doesn't block.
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

    /// Returns true if the channel is closed and empty.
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

    /// Sets a waker for receivers that also wait for sockets. Each new value and close() wake their
    /// wait_for_input().
    void set_waker(std::shared_ptr<const Waker> waker) {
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

#pragma once

#include <algorithm>
#include <cstdint>
#include <deque>
#include <map>
#include <optional>
#include <utility>

#include "base/clock.h"

/// Small rate limiters. Not thread-safe. The caller passes the current time.
namespace quillomar::base {

/// The pause after consecutive failures: `first`, doubled with each failure, up to `max`.
struct Backoff {
    Duration first;
    Duration max;

    /// Returns zero if there was no failure.
    constexpr Duration after(std::uint32_t failures) const {
        Duration wait = failures == 0 ? Duration(0) : first;
        for (; failures > 1 && wait < max; --failures) wait *= 2;
        return std::min(wait, max);
    }
};

/// Counts frequent events, to log only the first one and then one of every N.
class LogEveryN {
 public:
    explicit LogEveryN(std::uint64_t every) : every_(every) {}

    /// Returns true if this event should be logged.
    bool add(std::uint64_t more = 1) {
        const std::uint64_t before = std::exchange(total_, total_ + more);
        return more > 0 && (before == 0 || before / every_ != total_ / every_);
    }
    /// Returns the result of the next add().
    bool due_next() const { return LogEveryN(*this).add(); }
    std::uint64_t total() const { return total_; }

 private:
    std::uint64_t every_;
    std::uint64_t total_ = 0;
};

/// Limits events to one per interval and key. Remembers up to 256 keys.
class KeyedRateLimiter {
 public:
    using Key = std::pair<std::uint64_t, std::uint32_t>;

    bool allow(Key key, Instant now, Duration interval = 35ms);

 private:
    std::deque<std::pair<Key, Instant>> recent_;
};

/// Limits the number of events per second for each key, such as an address, so that a flood affects only its
/// sender.
template <typename Key>
class PerKeyRateLimiter {
 public:
    explicit PerKeyRateLimiter(std::uint32_t max_per_second) : max_per_second_(max_per_second) {}

    bool allow(const Key& key, Instant now) {
        if (now - swept_ >= kWindow) {
            std::erase_if(shares_,
                          [&](const auto& share) { return now - share.second.started_at >= kWindow; });
            swept_ = now;
        }
        if (shares_.size() >= kMaxKeys && !shares_.contains(key)) return false;
        Share& share = shares_.try_emplace(key, Share{now, 0}).first->second;
        if (now - share.started_at >= kWindow) share = {now, 0};
        return share.taken < max_per_second_ && ++share.taken;
    }
    /// Returns the result of allow() without counting the event.
    bool would_allow(const Key& key, Instant now) const {
        const auto share = shares_.find(key);
        return share == shares_.end() || share->second.taken < max_per_second_ ||
               now - share->second.started_at >= kWindow;
    }

 private:
    static constexpr Duration kWindow = 1s;  // starts with the first event of the key
    static constexpr std::size_t kMaxKeys = 100'000;

    struct Share {
        Instant started_at;
        std::uint32_t taken;
    };

    std::uint32_t max_per_second_;
    std::map<Key, Share> shares_;
    Instant swept_;
};

/// Accepts a request if the last one is long enough ago. Otherwise keeps the newest request and returns it
/// later.
template <typename Request>
class RequestCoalescer {
 public:
    static constexpr Duration kSettleTime = 700ms;

    explicit RequestCoalescer(Duration min_interval) : min_interval_(min_interval) {}

    /// Returns the request if it can be applied now.
    std::optional<Request> request(Instant now, Request request) {
        deferred_until_.reset();
        if (cooling(now)) {
            pending_ = std::move(request);
            ++coalesced_;
            return std::nullopt;
        }
        pending_.reset();
        last_applied_ = now;
        return request;
    }
    /// Returns the pending request if it is due.
    std::optional<Request> poll(Instant now) {
        if (!pending_ || (deferred_until_ && now < *deferred_until_) || cooling(now)) return std::nullopt;
        last_applied_ = now;
        deferred_until_.reset();
        return std::exchange(pending_, std::nullopt);
    }
    /// Returns the time at which poll() will return a request.
    Instant next_due() const {
        if (!pending_) return Instant::max();
        const Instant cooled = last_applied_ ? *last_applied_ + min_interval_ : Instant::min();
        return std::max(deferred_until_.value_or(Instant::min()), cooled);
    }
    /// Restarts the interval, because a request has only taken effect now.
    void applied(Instant now) { last_applied_ = now; }
    /// Keeps a request that can't be applied yet.
    void defer(Instant now, Request request) { hold(std::move(request), now + min_interval_); }
    /// Keeps a request whose value will probably change again soon.
    void defer_for_settle(Instant now, Request request) { hold(std::move(request), now + kSettleTime); }

    std::uint64_t coalesced() const { return coalesced_; }
    Duration min_interval() const { return min_interval_; }

 private:
    bool cooling(Instant now) const { return last_applied_ && now - *last_applied_ < min_interval_; }
    void hold(Request request, Instant until) {
        pending_ = std::move(request);
        deferred_until_ = until;
        ++coalesced_;
    }

    Duration min_interval_;
    std::optional<Instant> last_applied_;
    std::optional<Instant> deferred_until_;
    std::optional<Request> pending_;
    std::uint64_t coalesced_ = 0;
};

/// Passes once per interval, and remembers whether it has refused a request in between.
class CooldownGate {
 public:
    explicit CooldownGate(Duration min_interval) : min_interval_(min_interval) {}

    bool try_pass(Instant now);
    /// Returns true once after a refused request, when the interval is over.
    bool take_pending(Instant now);
    /// Returns the time at which take_pending() will return true.
    Instant next_due() const { return pending_ ? *last_pass_ + min_interval_ : Instant::max(); }

    std::uint64_t coalesced() const { return coalesced_; }
    Duration min_interval() const { return min_interval_; }

 private:
    bool cooling(Instant now) const { return last_pass_ && now - *last_pass_ < min_interval_; }

    Duration min_interval_;
    std::optional<Instant> last_pass_;
    bool pending_ = false;
    std::uint64_t coalesced_ = 0;
};

/// A budget that is refilled every second.
class SecondBudget {
 public:
    SecondBudget(std::uint32_t capacity, Instant now)
        : capacity_(capacity), tokens_(capacity), refilled_(now) {}

    void refill(Instant now);
    std::uint32_t tokens() const { return tokens_; }
    /// Returns true if less than half of the budget remains.
    bool scarce() const { return 2 * tokens_ < capacity_; }
    void take() { --tokens_; }

 private:
    std::uint32_t capacity_;
    std::uint32_t tokens_;
    Instant refilled_;
};

/// Limits the frame rate, and allows a small burst after a pause.
class FramePacingBucket {
 public:
    /// `interval` is the time between two frames at the maximum rate.
    bool take(Instant now, Duration interval);
    /// Returns the time at which take() will succeed, after it has returned false.
    Instant ready_at(Duration interval) const;

 private:
    static constexpr double kMaxTokens = 1.75;

    double tokens_ = kMaxTokens;
    std::optional<Instant> last_refill_;
};

}  // namespace quillomar::base

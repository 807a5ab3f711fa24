#pragma once

#include <algorithm>
#include <cstdint>
#include <deque>
#include <map>
#include <optional>
#include <utility>

#include "base/clock.h"

/// Small limiters for one thread, which passes them the time.
namespace quillomar::base {

/// How long to wait after failures in a row: `first`, then twice as long each time, `most` in the end.
struct Backoff {
    Duration first;
    Duration most;

    /// Nothing before the first failure.
    constexpr Duration after(std::uint32_t failures) const {
        Duration wait = failures == 0 ? Duration(0) : first;
        for (; failures > 1 && wait < most; --failures) wait *= 2;
        return std::min(wait, most);
    }
};

/// Counts something that may come in floods. Only the first, and then every so-manieth, is worth a line in
/// the log.
class RareLogLine {
 public:
    explicit RareLogLine(std::uint64_t every) : every_(every) {}

    /// True when a line is due.
    bool add(std::uint64_t more = 1) {
        const std::uint64_t before = std::exchange(total_, total_ + more);
        return more > 0 && (before == 0 || before / every_ != total_ / every_);
    }
    /// What add() will say.
    bool due_next() const { return RareLogLine(*this).add(); }
    std::uint64_t total() const { return total_; }

 private:
    std::uint64_t every_;
    std::uint64_t total_ = 0;
};

/// Allows an event for each key at most once in an interval, and for at most 256 keys at a time.
class KeyedRateLimiter {
 public:
    using Key = std::pair<std::uint64_t, std::uint32_t>;

    bool allow(Key key, Instant now, Duration interval = 35ms);

 private:
    std::deque<std::pair<Key, Instant>> recent_;
};

/// So many events a second for each key, an address for instance: whoever sends a flood uses up only what is
/// its own.
template <typename Key>
class ShareLimiter {
 public:
    explicit ShareLimiter(std::uint32_t each) : each_(each) {}

    bool allow(const Key& key, Instant now) {
        if (now - swept_ >= kWindow) {
            std::erase_if(shares_, [&](const auto& share) { return now - share.second.begun >= kWindow; });
            swept_ = now;
        }
        if (shares_.size() >= kMostKeys && !shares_.contains(key)) return false;
        Share& share = shares_.try_emplace(key, Share{now, 0}).first->second;
        if (now - share.begun >= kWindow) share = {now, 0};
        return share.taken < each_ && ++share.taken;
    }
    /// What allow() would say, without counting.
    bool would_allow(const Key& key, Instant now) const {
        const auto share = shares_.find(key);
        return share == shares_.end() || share->second.taken < each_ || now - share->second.begun >= kWindow;
    }

 private:
    static constexpr Duration kWindow = 1s;  // from the key's first event
    static constexpr std::size_t kMostKeys = 100'000;

    struct Share {
        Instant begun;
        std::uint32_t taken;
    };

    std::uint32_t each_;
    std::map<Key, Share> shares_;
    Instant swept_;
};

/// Lets a request through when the last one is long enough ago; otherwise keeps the newest, and releases it
/// later.
template <typename Request>
class RequestCoalescer {
 public:
    static constexpr Duration kSettleTime = 700ms;

    explicit RequestCoalescer(Duration min_interval) : min_interval_(min_interval) {}

    /// The request to apply now, if it needn't wait.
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
    /// A held request that is now due.
    std::optional<Request> poll(Instant now) {
        if (!pending_ || (deferred_until_ && now < *deferred_until_) || cooling(now)) return std::nullopt;
        last_applied_ = now;
        deferred_until_.reset();
        return std::exchange(pending_, std::nullopt);
    }
    /// When poll() will have one.
    Instant due() const {
        if (!pending_) return Instant::max();
        const Instant cooled = last_applied_ ? *last_applied_ + min_interval_ : Instant::min();
        return std::max(deferred_until_.value_or(Instant::min()), cooled);
    }
    /// A request has taken effect only now: the interval begins again.
    void applied(Instant now) { last_applied_ = now; }
    /// Holds a request that could not be applied yet.
    void defer(Instant now, Request request) { hold(std::move(request), now + min_interval_); }
    /// Holds a request whose value is likely to change again soon.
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

/// Passes once in an interval and remembers that it refused in between.
class CooldownGate {
 public:
    explicit CooldownGate(Duration min_interval) : min_interval_(min_interval) {}

    bool try_pass(Instant now);
    /// True once for what was refused, when the interval is over.
    bool take_pending(Instant now);
    /// When that will be.
    Instant due() const { return pending_ ? *last_pass_ + min_interval_ : Instant::max(); }

    std::uint64_t coalesced() const { return coalesced_; }
    Duration min_interval() const { return min_interval_; }

 private:
    bool cooling(Instant now) const { return last_pass_ && now - *last_pass_ < min_interval_; }

    Duration min_interval_;
    std::optional<Instant> last_pass_;
    bool pending_ = false;
    std::uint64_t coalesced_ = 0;
};

/// A budget that is full again at every full second.
class SecondBudget {
 public:
    SecondBudget(std::uint32_t capacity, Instant now)
        : capacity_(capacity), tokens_(capacity), refilled_(now) {}

    void refill(Instant now);
    std::uint32_t tokens() const { return tokens_; }
    /// Less than half is left.
    bool scarce() const { return 2 * tokens_ < capacity_; }
    void take() { --tokens_; }

 private:
    std::uint32_t capacity_;
    std::uint32_t tokens_;
    Instant refilled_;
};

/// Admits frames at a target rate, with a small burst after a pause.
class FramePacingBucket {
 public:
    /// `interval` is the time between two frames at the target rate.
    bool take(Instant now, Duration interval);
    /// When take() will pass, after it refused.
    Instant ready_at(Duration interval) const;

 private:
    static constexpr double kMostTokens = 1.75;

    double tokens_ = kMostTokens;
    std::optional<Instant> last_refill_;
};

}  // namespace quillomar::base

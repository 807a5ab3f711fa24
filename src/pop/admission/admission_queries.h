#pragma once

#include <functional>
#include <map>
#include <unordered_map>

#include "base/rate_limits.h"
#include "pop/admission_port.h"
#include "pop/keyed_hash.h"
#include "pop/token_bucket.h"

namespace quillomar::pop {

/// The queries about hosts that the trust reader hasn't answered yet.
///
/// Queries are numbered in ascending order. A signed denial applies to all earlier queries about the host: if
/// one of them is answered with an admission later, the host still isn't published.
class AdmissionQueries {
 public:
    static constexpr std::size_t kAnsweredAtOnce = 4;

    struct Query {
        std::uint64_t number = 0;
        AdmissionRequest request;
        Instant deadline;
    };
    /// Passes a query to the workers. Doesn't block. Returns false if their queue is full.
    using Submit = std::function<bool(const Query&)>;

    /// `growth` is the relay's capacity relative to the default number of hosts.
    AdmissionQueries(Submit submit, Instant now, double growth = 1);

    /// Starts a query and replaces an older one about the same host. For `published` hosts, the limit per
    /// address doesn't apply, because a whole office can share one address. A query that exceeds a limit is
    /// started later, by update().
    std::optional<QueryRefusal> start(AdmissionRequest request, bool published, Instant now);
    /// Returns true if there are more queries than the trust reader can answer at the same time, or if the
    /// limit for all queries is nearly reached.
    bool busy(Instant now) const { return pending_.size() >= kAnsweredAtOnce || all_.low(now); }
    /// Drops the query about this host, because its answer is no longer needed.
    void withdraw(std::uint64_t connection_id) { drop_current(connection_id); }
    /// Removes an answered query and returns it. Returns std::nullopt if it was replaced, denied or dropped.
    std::optional<Query> settle(std::uint64_t number);
    /// Drops queries that have timed out, and starts those that exceeded a limit earlier. Call it at least
    /// once per second.
    void update(Instant now);

    void record_denial(std::uint64_t connection_id);
    bool superseded(std::uint64_t connection_id, std::uint64_t number) const;

    std::size_t pending() const { return pending_.size(); }

 private:
    /// Returns true if this query may use the last part of the overall limit. Forged hosts can't use it up.
    bool may_use_reserve(const AdmissionRequest& request, Instant now);
    void drop_current(std::uint64_t connection_id);

    Submit submit_;
    TokenBuckets<base::IpAddress> sources_{{8, 4}};
    TokenBucket all_;
    base::PerKeyRateLimiter<std::uint64_t> reserve_{1};  // one per network
    std::uint64_t next_ = 0;
    std::map<std::uint64_t, Query> pending_;
    std::unordered_map<std::uint64_t, std::uint64_t, KeyedHash> current_;  // current query per connection id
    /// Requests that exceeded a limit. If the relay restarts, all hosts of an office register at the same
    /// time, and would otherwise have to wait for their next registration.
    std::map<std::uint64_t, AdmissionRequest> postponed_;  // by connection id
    Instant next_retry_;
    // the denial applies to queries up to this number
    std::unordered_map<std::uint64_t, std::uint64_t, KeyedHash> denied_;
};

}  // namespace quillomar::pop

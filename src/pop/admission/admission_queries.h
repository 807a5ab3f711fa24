#pragma once

#include <functional>
#include <map>
#include <unordered_map>

#include "base/rate_limits.h"
#include "pop/admission_port.h"
#include "pop/keyed_hash.h"
#include "pop/token_bucket.h"

namespace quillomar::pop {

/// The questions about hosts that the trust reader hasn't answered yet.
///
/// Each has a number that grows. A denial that the account signed counts for all questions asked up to then:
/// an admission that comes later for one of them publishes nobody.
class AdmissionQueries {
 public:
    static constexpr std::size_t kAnsweredAtOnce = 4;

    struct Query {
        std::uint64_t number = 0;
        AdmissionRequest request;
        Instant deadline;
    };
    /// Hands a query to the workers without waiting; false when their queue is full.
    using Submit = std::function<bool(const Query&)>;

    /// `growth`: how many times the usual number of hosts the relay takes.
    AdmissionQueries(Submit submit, Instant now, double growth = 1);

    /// Takes the place of an older question about the same host. Hosts that are `published` don't share what
    /// their address may ask: a whole office can have one.
    std::optional<QueryRefusal> start(AdmissionRequest request, bool published, Instant now);
    /// There are more questions than the trust reader answers at a time, or soon more than it may be asked.
    bool busy(Instant now) const { return pending_.size() >= kAnsweredAtOnce || all_.low(now); }
    /// Nobody needs an answer about this host any more.
    void withdraw(std::uint64_t connection_id) { drop_current(connection_id); }
    /// Ends a question with its answer; nothing when it has been replaced, denied or forgotten.
    std::optional<Query> settle(std::uint64_t number);
    /// Drops the questions whose time is over.
    void expire(Instant now);

    void record_denial(std::uint64_t connection_id);
    bool superseded(std::uint64_t connection_id, std::uint64_t number) const;

    std::size_t pending() const { return pending_.size(); }

 private:
    /// Whether the question may have of the last that may be asked now. Made-up hosts can't use that up.
    bool may_take_the_rest(const AdmissionRequest& request, Instant now);
    void drop_current(std::uint64_t connection_id);

    Submit submit_;
    TokenBuckets<base::IpAddress> sources_{{8, 4}};
    TokenBucket all_;
    base::ShareLimiter<std::uint64_t> rest_{1};  // for each network
    std::uint64_t next_ = 0;
    std::map<std::uint64_t, Query> pending_;
    std::unordered_map<std::uint64_t, std::uint64_t, KeyedHash> current_;  // the query of each connection id
    std::unordered_map<std::uint64_t, std::uint64_t, KeyedHash> denied_;   // up to this number
};

}  // namespace quillomar::pop

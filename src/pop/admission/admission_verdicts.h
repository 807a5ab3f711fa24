#pragma once

#include "pop/admission/admission_outcome.h"
#include "pop/admission/admission_queries.h"
#include "pop/recent_events.h"

namespace quillomar::pop {

/// The trust reader's answer to a query about a host.
struct AdmissionResult {
    std::uint64_t number = 0;  ///< number of the query
    std::string host_id;
    AdmissionOutcome outcome;
    std::expected<RawTrustStatus, TrustReaderError> trust_status;
};

/// Publishes and removes hosts according to the trust reader's answers.
///
/// A signed denial removes a host immediately, and takes precedence over all admissions that were requested
/// earlier. Without a valid answer, a host remains published for 10 minutes after its last admission.
class AdmissionVerdicts {
 public:
    explicit AdmissionVerdicts(Instant now) : last_sweep_(now) {}

    void apply(const AdmissionResult& result, AdmissionQueries& queries, HostPublisher& hosts, Instant now);
    /// Publishes a host that registers again, if the last answer about it is still valid. Returns false if a
    /// new query is necessary.
    bool renew(const AdmissionRequest& request, HostPublisher& hosts, Instant now);
    /// Removes hosts whose last admission is too old. Checks once per second.
    void sweep(HostPublisher& hosts, Instant now);
    /// Returns true once for each denial of the last five minutes.
    bool take_denial(std::uint64_t connection_id, Instant now);

 private:
    using Times = std::unordered_map<std::uint64_t, Instant, KeyedHash>;
    struct Answer {
        RawTrustStatus trust_status;
        std::uint64_t expires_at_ms;
    };

    void apply_late_denial(const AdmissionResult& result, AdmissionQueries& queries, HostPublisher& hosts,
                           Instant now);
    void publish(const AdmissionRequest& request, Answer&& answer, HostPublisher& hosts, Instant now);
    void depublish(std::uint64_t connection_id, HostPublisher& hosts);
    void log_failed_fetch(const AdmissionRequest& request, const TrustReaderError& error, Instant now);
    bool admitted_lately(std::uint64_t connection_id, Instant now) const;

    RecentEvents<std::uint64_t> denials_{300s, 1024};  // denials that haven't been reported to the hosts yet
    Times admitted_;                                   // time of the last admission, for each published host
    // answers with which the hosts were admitted
    std::unordered_map<std::uint64_t, Answer, KeyedHash> answers_;
    RecentEvents<std::uint64_t> fetch_failures_{60s, 4096};  // failures that were logged already
    Instant last_sweep_;
};

}  // namespace quillomar::pop

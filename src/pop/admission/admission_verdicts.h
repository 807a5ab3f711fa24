#pragma once

#include "pop/admission/admission_outcome.h"
#include "pop/admission/admission_queries.h"
#include "pop/recent_events.h"

namespace quillomar::pop {

/// What the trust reader said when it was asked about a host.
struct AdmissionResult {
    std::uint64_t number = 0;  ///< of the question
    std::string host_id;
    AdmissionOutcome outcome;
    std::expected<RawTrustStatus, TrustReaderError> trust_status;
};

/// Publishes and removes hosts as the trust reader says.
///
/// A signed denial removes a host at once, and wins over every admission that was asked for before it.
/// Without a word that counts a host stays for 10 minutes after its last admission.
class AdmissionVerdicts {
 public:
    explicit AdmissionVerdicts(Instant now) : swept_(now) {}

    void apply(const AdmissionResult& result, AdmissionQueries& queries, HostPublisher& hosts, Instant now);
    /// Publishes a host that registers again by the last answer about it, while that still holds; false when
    /// the trust reader must be asked.
    bool renew(const AdmissionRequest& request, HostPublisher& hosts, Instant now);
    /// Removes whom nobody admitted for too long; looks once a second.
    void sweep(HostPublisher& hosts, Instant now);
    /// True once for each denial of the last five minutes.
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

    RecentEvents<std::uint64_t> denials_{300s, 1024};  // that the denied hosts haven't been told yet
    Times admitted_;                                   // the last admission of each published host
    std::unordered_map<std::uint64_t, Answer, KeyedHash> answers_;  // by which they were admitted
    RecentEvents<std::uint64_t> fetch_failures_{60s, 4096};         // that the log has told
    Instant swept_;
};

}  // namespace quillomar::pop

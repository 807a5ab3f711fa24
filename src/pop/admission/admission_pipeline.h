#pragma once

#include <deque>

#include "base/channel.h"
#include "base/thread.h"
#include "pop/admission/admission_verdicts.h"

namespace quillomar::pop {

/// Queries the trust reader about hosts on separate threads, so that the control loop never waits for it.
class AdmissionPipeline final : public Admission {
 public:
    /// `growth` is the relay's capacity relative to the default number of hosts. `answered` is called on one
    /// of the threads when there are results to apply.
    static std::expected<std::unique_ptr<AdmissionPipeline>, base::IoError> start(
        const TrustReaderSettings& settings, std::string region, double growth,
        std::function<void()> answered);

    bool enabled() const override { return true; }
    std::optional<QueryRefusal> ask(AdmissionRequest&& request, HostPublisher& hosts, Instant now) override;
    void apply_verdicts(HostPublisher& hosts, Instant now) override;
    bool take_denial(std::uint64_t connection_id, Instant now) override {
        return verdicts_.take_denial(connection_id, now);
    }

 private:
    static constexpr std::size_t kMaxJobs = 512;

    struct AdmissionJob {
        std::uint64_t number;
        std::string host_id;
        crypto::Ed25519PublicKey host_key;
        Instant deadline;
    };

    AdmissionPipeline(const TrustReaderSettings& settings, std::string region, double growth,
                      std::function<void()> answered);
    bool submit(const AdmissionQueries::Query& query);
    void work(const std::stop_token& stop);
    std::optional<AdmissionJob> next_job(const std::stop_token& stop);
    AdmissionResult query_reader(const AdmissionJob& job, const std::stop_token& stop);

    TrustReader reader_;
    const std::vector<crypto::Ed25519PublicKey> outcome_keys_;
    const std::string region_;
    const std::function<void()> answered_;

    base::Guarded<std::deque<AdmissionJob>> jobs_;  // oldest first
    base::Channel<AdmissionResult> results_;
    AdmissionQueries queries_;
    AdmissionVerdicts verdicts_;
    std::vector<base::Thread> workers_;
};

}  // namespace quillomar::pop

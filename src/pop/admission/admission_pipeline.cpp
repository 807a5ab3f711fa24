#include "pop/admission/admission_pipeline.h"

namespace quillomar::pop {

AdmissionPipeline::AdmissionPipeline(const TrustReaderSettings& settings, std::string region, double growth,
                                     std::function<void()> answered)
    : reader_(settings),
      outcome_keys_(settings.outcome_keys),
      region_(std::move(region)),
      answered_(std::move(answered)),
      queries_([this](const AdmissionQueries::Query& query) { return submit(query); }, base::monotonic_now(),
               growth),
      verdicts_(base::monotonic_now()) {}

std::expected<std::unique_ptr<AdmissionPipeline>, base::IoError> AdmissionPipeline::start(
    const TrustReaderSettings& settings, std::string region, double growth, std::function<void()> answered) {
    std::unique_ptr<AdmissionPipeline> pipeline(
        new AdmissionPipeline(settings, std::move(region), growth, std::move(answered)));
    for (int i = 0; i < kWorkers; ++i) {
        TRY(pipeline->workers_.emplace_back(),
            base::Thread::start("quillomar-pop-admission",
                                [own = pipeline.get()](const std::stop_token& stop) { own->work(stop); }));
    }
    return pipeline;
}

bool AdmissionPipeline::submit(const AdmissionQueries::Query& query) {
    const protocol::HostRegistration& host = query.request.host();
    return jobs_.try_send({query.number, host.host_id, host.host_public_key, query.deadline}) ==
           base::Sent::Ok;
}

void AdmissionPipeline::work(const std::stop_token& stop) {
    while (const auto job = jobs_.recv(stop)) {
        if (base::monotonic_now() >= job->deadline) continue;  // there are others who still wait
        results_.send(ask_reader(*job, stop));
        answered_();
    }
}

AdmissionResult AdmissionPipeline::ask_reader(const AdmissionJob& job, const std::stop_token& stop) {
    AdmissionOutcomeRequest request{job.host_id, region_, {}};
    crypto::fill_random(request.request_nonce);
    auto outcome = request_admission_outcome(reader_, outcome_keys_, request, stop);
    return {job.number, job.host_id, std::move(outcome), reader_.trust_status(job.host_key, stop)};
}

void AdmissionPipeline::apply_verdicts(HostPublisher& hosts, Instant now) {
    while (const auto result = results_.try_recv()) verdicts_.apply(*result, queries_, hosts, now);
    queries_.expire(now);
    verdicts_.sweep(hosts, now);
}

}  // namespace quillomar::pop

#include "pop/admission/admission_pipeline.h"

namespace quillomar::pop {
namespace {

constexpr Duration kMaxWait = 1h;  // a change ends the wait earlier

}  // namespace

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
    for (std::size_t i = 0; i < AdmissionQueries::kAnsweredAtOnce; ++i) {
        TRY(pipeline->workers_.emplace_back(),
            base::Thread::start("quillomar-pop-admission",
                                [own = pipeline.get()](const std::stop_token& stop) { own->work(stop); }));
    }
    return pipeline;
}

std::optional<QueryRefusal> AdmissionPipeline::ask(AdmissionRequest&& request, HostPublisher& hosts,
                                                   Instant now) {
    const std::uint64_t connection_id = request.connection_id;
    // The account has just vouched for this host, so the trust reader can serve other requests instead.
    if (queries_.busy(now) && verdicts_.renew(request, hosts, now)) {
        queries_.withdraw(connection_id);
        return std::nullopt;
    }
    return queries_.start(std::move(request), hosts.published(connection_id), now);
}

bool AdmissionPipeline::submit(const AdmissionQueries::Query& query) {
    const protocol::HostRegistration& host = query.request.host();
    AdmissionJob job{query.number, host.host_id, host.host_public_key, query.deadline};
    return jobs_.change([&](std::deque<AdmissionJob>& jobs) {
        while (!jobs.empty() && jobs.front().deadline <= base::monotonic_now()) jobs.pop_front();
        if (jobs.size() >= kMaxJobs) return false;
        jobs.push_back(std::move(job));
        return true;
    });
}

/// Returns the newest job, because it has the most time left. Under overload, the oldest jobs expire before
/// they can be answered, so processing them in order would answer no request in time.
std::optional<AdmissionPipeline::AdmissionJob> AdmissionPipeline::next_job(const std::stop_token& stop) {
    std::optional<AdmissionJob> newest;
    const std::stop_callback wake(stop, [&] { jobs_.change([](const auto&) {}); });
    while (!newest && !stop.stop_requested()) {
        jobs_.wait_until(base::monotonic_now() + kMaxWait, [&](std::deque<AdmissionJob>& jobs) {
            if (jobs.empty()) return stop.stop_requested();
            newest = std::move(jobs.back());
            jobs.pop_back();
            return true;
        });
    }
    return newest;
}

void AdmissionPipeline::work(const std::stop_token& stop) {
    while (const auto job = next_job(stop)) {
        if (base::monotonic_now() >= job->deadline) continue;
        results_.send(query_reader(*job, stop));
        answered_();
    }
}

AdmissionResult AdmissionPipeline::query_reader(const AdmissionJob& job, const std::stop_token& stop) {
    AdmissionOutcomeRequest request{job.host_id, region_, {}};
    crypto::fill_random(request.request_nonce);
    auto outcome = request_admission_outcome(reader_, outcome_keys_, request, stop);
    return {job.number, job.host_id, std::move(outcome), reader_.trust_status(job.host_key, stop)};
}

void AdmissionPipeline::apply_verdicts(HostPublisher& hosts, Instant now) {
    while (const auto result = results_.try_recv()) verdicts_.apply(*result, queries_, hosts, now);
    queries_.update(now);
    verdicts_.sweep(hosts, now);
}

}  // namespace quillomar::pop

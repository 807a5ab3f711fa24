#include "pop/report/api_reporter.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdlib>

namespace quillomar::pop {
namespace {

constexpr std::size_t kMaxBatchSize = 100;
constexpr Duration kBatchInterval = 1s;
constexpr int kMaxErrors = 5;
constexpr std::chrono::seconds kMaxPause = 60s;
constexpr Duration kFinishTimeout = 5s;

std::optional<double> load_over_a_minute() {
    double load = 0;
    return ::getloadavg(&load, 1) == 1 ? std::optional(load) : std::nullopt;
}

}  // namespace

ApiReporter::ApiReporter(const ApiReporting& settings, std::string region)
    : url_(settings.url),
      relay_{settings.pop_id, std::move(region)},
      http_({.authorities = {}, .plain_http_anywhere = !settings.url.starts_with("https://")}),
      token_(settings.token),
      last_post_(base::monotonic_now()),
      paused_until_(last_post_) {}

std::expected<std::unique_ptr<ApiReporter>, base::IoError> ApiReporter::start(const ApiReporting& settings,
                                                                              std::string region) {
    std::unique_ptr<ApiReporter> reporter(new ApiReporter(settings, std::move(region)));
    TRY(reporter->thread_,
        base::Thread::start("quillomar-pop-api-reporter",
                            [own = reporter.get()](const std::stop_token& stop) { own->run(stop); }));
    return reporter;
}

void ApiReporter::send(Report&& report) {
    const base::Sent sent = reports_.try_send(std::move(report));
    if (sent == base::Sent::Ok) return;
    ++drops_;
    if (sent == base::Sent::Closed) return;
    reports_.try_recv();
    reports_.try_send(std::move(report));  // NOLINT(bugprone-use-after-move): a full channel doesn't move it
}

void ApiReporter::shut_down() {
    reports_.close();
    thread_.join_until(base::monotonic_now() + kFinishTimeout);
    thread_ = {};
}

// Functions of the thread

void ApiReporter::run(const std::stop_token& stop) {
    while (!stop.stop_requested()) {
        if (events_.size() >= kMaxBatchSize) {
            base::sleep_until(next_post(), stop);
        } else if (auto report = reports_.recv_until(next_post(), stop)) {
            process(*std::move(report), stop);
            continue;
        }
        const bool ending = reports_.finished();
        if (events_.empty() && ending) return;
        if (!events_.empty() && !post_sessions(stop) && ending) return;
    }
}

/// Returns the time at which the waiting events must be sent.
Instant ApiReporter::next_post() const {
    if (events_.empty()) return Instant::max();
    const bool full = events_.size() >= kMaxBatchSize;
    return std::max(paused_until_, full ? Instant::min() : last_post_ + kBatchInterval);
}

void ApiReporter::process(Report&& report, const std::stop_token& stop) {
    if (const auto* heartbeat = std::get_if<Heartbeat>(&report)) return post_heartbeat(*heartbeat, stop);
    const auto add = [&](const auto& event) {
        events_.push_back({event.session.key, session_document(event, relay_)});
    };
    if (const auto* opened = std::get_if<SessionOpened>(&report)) add(*opened);
    if (const auto* closed = std::get_if<SessionClosed>(&report)) add(*closed);
}

void ApiReporter::post_heartbeat(const Heartbeat& heartbeat, const std::stop_token& stop) {
    if (base::monotonic_now() < paused_until_) {
        ++drops_;
        return;
    }
    if (post("heartbeat", heartbeat_document(heartbeat, drops_, load_over_a_minute()), stop)) failures_ = 0;
}

bool ApiReporter::post_sessions(const std::stop_token& stop) {
    const std::size_t count = std::min(events_.size(), kMaxBatchSize);
    std::string document = "{\"events\":[";
    for (std::size_t i = 0; i < count; ++i) {
        if (i > 0) document += ',';
        document += events_[i].document;
    }
    const auto reply = post("sessions", document + "]}", stop);
    if (!reply) return false;
    const auto answer = base::read_json<SessionResults>(*reply);
    const auto same_key = [](const SessionResult& result, const SessionEvent& event) {
        return result.session_key == event.session_key;
    };
    if (!answer || answer->results.size() != count ||
        !std::equal(answer->results.begin(), answer->results.end(), events_.begin(), same_key)) {
        back_off();
        return false;
    }
    settle(*answer);
    last_post_ = base::monotonic_now();
    failures_ = 0;
    return true;
}

/// Keeps the events that the API couldn't process, before the events that haven't been sent yet.
void ApiReporter::settle(const SessionResults& answer) {
    std::vector<SessionEvent> again;
    for (const SessionResult& result : answer.results) {
        SessionEvent event = std::move(events_.front());
        events_.pop_front();
        if (result.status != SessionResult::Status::Error) continue;
        if (++event.errors < kMaxErrors) {
            again.push_back(std::move(event));
        } else {
            ++drops_;
        }
    }
    events_.insert(events_.begin(), std::move_iterator(again.begin()), std::move_iterator(again.end()));
}

std::optional<std::string> ApiReporter::post(std::string_view what, std::string document,
                                             const std::stop_token& stop) {
    auto reply = http_.send({.method = "POST",
                             .url = fmt::format("{}/{}", url_, what),
                             .headers = {{"Authorization", "Bearer " + token_}, {"X-Pop-Id", relay_.pop_id}},
                             .body = std::move(document)},
                            stop);
    if (reply && reply->ok()) return std::move(reply->body);
    if (!reply) {
        fmt::print(stderr, "pop api reporter {} {}: {}\n", what,
                   reply.error().status == 0 ? "failed" : "response unreadable", reply.error().message);
    }
    if ((reply ? reply->status : reply.error().status) == 401) {
        if (auto token = read_agent_token(); token && !token->empty()) token_ = *std::move(token);
    }
    back_off();
    return std::nullopt;
}

void ApiReporter::back_off() {
    const auto pause = std::min(std::chrono::seconds(1 << std::min(failures_, 6)), kMaxPause);
    paused_until_ = base::monotonic_now() + pause;
    ++failures_;
}

}  // namespace quillomar::pop

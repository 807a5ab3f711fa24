#include "pop/admission/admission_verdicts.h"

#include "crypto/identifiers.h"
#include "pop/admission/trust_gate.h"
#include "pop/request_logs.h"
#include "protocol/relay/relay_texts.h"

namespace quillomar::pop {
namespace {

using protocol::cid_text;

constexpr Duration kStaleness = 600s;
constexpr Duration kSweepInterval = 1s;
constexpr std::string_view kStale = "no fresh admission within the staleness window";

std::expected<AdmittedSnapshot, TrustGateError> check(const AdmissionRequest& request,
                                                      const RawTrustStatus& status) {
    const auto* version_4 = std::get_if<protocol::RelayRegistrationV4>(&request.registration);
    const protocol::HostRegistration& host = request.host();
    return check_registration_v4(version_4 ? version_4->material : *request.material, host.host_id,
                                 host.host_public_key, status, base::unix_time_ms());
}

}  // namespace

void AdmissionVerdicts::apply(const AdmissionResult& result, AdmissionQueries& queries, HostPublisher& hosts,
                              Instant now) {
    const AdmissionClass verdict = result.outcome.verdict;
    const auto query = queries.settle(result.number);
    if (!query) {
        if (verdict == AdmissionClass::Denied) apply_late_denial(result, queries, hosts, now);
        return;
    }
    const AdmissionRequest& request = query->request;
    const std::uint64_t connection_id = request.connection_id;
    const std::string cid = cid_text(connection_id), from = request.source.text();
    const std::string& reason = result.outcome.reason;
    if (!result.trust_status) log_failed_fetch(request, result.trust_status.error(), now);

    const bool late = now >= query->deadline;
    const auto log_unchanged = [&] {
        if (late) {
            refused_log.line("admission cid={} from {} settled past its deadline; nothing published ({})\n",
                             cid, from, reason);
        } else {
            refused_log.line("admission cid={} from {} left unchanged ({})\n", cid, from, reason);
        }
    };
    const auto remove = [&](std::string_view why) {
        refused_log.line("admission cid={} from {} depublished: {} ({})\n", cid, from, why, reason);
        depublish(connection_id, hosts);
    };

    const bool published = hosts.published(connection_id);
    if (verdict == AdmissionClass::Denied) {
        denials_.record(connection_id, now);
        queries.record_denial(connection_id);
        return published ? remove("signer denied") : log_unchanged();
    }
    if (verdict == AdmissionClass::Unsettled) {
        return published && !admitted_lately(connection_id, now) ? remove(kStale) : log_unchanged();
    }
    if (queries.superseded(connection_id, result.number)) {
        refused_log.line(
            "admission cid={} from {} attempt AdmissionAttemptId({}) not published: issued at or before an "
            "authenticated denial (deny wins)\n",
            cid, from, result.number);
    } else if (late) {
        log_unchanged();
    } else if (!result.trust_status) {
        refused_log.line("admission cid={} from {} admitted but trust facts unavailable; nothing published\n",
                         cid, from);
    } else {
        publish(request, {*result.trust_status, result.outcome.expires_at_ms}, hosts, now);
    }
}

/// Applies a signed denial even if its query was replaced or dropped in the meantime.
void AdmissionVerdicts::apply_late_denial(const AdmissionResult& result, AdmissionQueries& queries,
                                          HostPublisher& hosts, Instant now) {
    const auto connection_id = crypto::derive_connection_id(result.host_id);
    if (!connection_id) return;  // only hosts with a valid id are queried
    const std::string cid = cid_text(*connection_id);
    queries.record_denial(*connection_id);
    refused_log.line(
        "admission cid={} authenticated denial ({}) from attempt AdmissionAttemptId({}); denial high-water "
        "recorded\n",
        cid, result.outcome.reason, result.number);
    denials_.record(*connection_id, now);
    if (!hosts.published(*connection_id)) return;
    refused_log.line("admission cid={} depublished: signer denied ({}), attempt record already gone\n", cid,
                     result.outcome.reason);
    depublish(*connection_id, hosts);
}

bool AdmissionVerdicts::take_denial(std::uint64_t connection_id, Instant now) {
    const bool denied = denials_.has(connection_id, now);
    denials_.forget(connection_id);
    return denied;
}

bool AdmissionVerdicts::renew(const AdmissionRequest& request, HostPublisher& hosts, Instant now) {
    const auto answer = answers_.find(request.connection_id);
    if (answer == answers_.end() || answer->second.expires_at_ms <= base::unix_time_ms()) return false;
    auto snapshot = check(request, answer->second.trust_status);
    return snapshot && hosts.publish(request, *std::move(snapshot), now);
}

void AdmissionVerdicts::publish(const AdmissionRequest& request, Answer&& answer, HostPublisher& hosts,
                                Instant now) {
    const std::uint64_t connection_id = request.connection_id;
    auto snapshot = check(request, answer.trust_status);
    if (!snapshot) {
        refused_log.line("{} admission cid={} from {} denied: {}\n", request.version(),
                         cid_text(connection_id), request.source.text(), base::debug(snapshot.error()));
        if (request.material) denials_.record(connection_id, now);
        return;
    }
    if (!hosts.publish(request, *std::move(snapshot), now)) return;
    admitted_[connection_id] = now;
    answers_.insert_or_assign(connection_id, std::move(answer));
    denials_.forget(connection_id);
}

void AdmissionVerdicts::depublish(std::uint64_t connection_id, HostPublisher& hosts) {
    admitted_.erase(connection_id);
    answers_.erase(connection_id);
    hosts.depublish(connection_id);
}

bool AdmissionVerdicts::admitted_lately(std::uint64_t connection_id, Instant now) const {
    const auto admission = admitted_.find(connection_id);
    return admission != admitted_.end() && now - admission->second < kStaleness;
}

void AdmissionVerdicts::sweep(HostPublisher& hosts, Instant now) {
    if (now - last_sweep_ < kSweepInterval) return;
    last_sweep_ = now;
    std::erase_if(answers_, [now_ms = base::unix_time_ms()](const auto& answer) {
        return answer.second.expires_at_ms <= now_ms;
    });
    std::vector<std::uint64_t> stale;
    for (const auto& [connection_id, admitted] : admitted_) {
        if (now - admitted >= kStaleness) stale.push_back(connection_id);
    }
    for (const std::uint64_t connection_id : stale) {
        admitted_.erase(connection_id);
        if (!hosts.published(connection_id)) continue;  // the host has already left
        refused_log.line("admission cid={} depublished: {}\n", cid_text(connection_id), kStale);
        hosts.depublish(connection_id);
    }
}

void AdmissionVerdicts::log_failed_fetch(const AdmissionRequest& request, const TrustReaderError& error,
                                         Instant now) {
    if (fetch_failures_.has(request.connection_id, now)) return;
    fetch_failures_.record(request.connection_id, now);
    refused_log.line("admission cid={} from {} trust reader fetch failed ({})\n",
                     cid_text(request.connection_id), request.source.text(), error.text());
}

}  // namespace quillomar::pop

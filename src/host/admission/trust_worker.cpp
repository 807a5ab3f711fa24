#include "host/admission/trust_worker.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "base/suspension.h"
#include "host/admission/host_trust.h"
#include "host/trust/trust_floors.h"
#include "host/trust/trust_state.h"

namespace quillomar::host {

/// The fields that are needed from an enrolment binding reply.
struct Response {
    std::string host_binding_body;
    std::string host_binding_signature;
    JSON_RECORD(Response, host_binding_body, host_binding_signature)
};

namespace {

constexpr std::uint64_t kBindingLifetimeMs = 600'000;
constexpr Duration kRefusalLogInterval = 600s;
constexpr Duration kMaxRefusedDelay = 10s;

constexpr std::string_view kNotRegistered = "host_not_registered";
constexpr std::string_view kNotEnrolled = "host_not_enrolled";
constexpr std::string_view kFloorDamaged = "trust_snapshot_floor_damaged";

bool says_host_was_removed(const std::optional<std::string_view>& refusal) {
    return refusal == kNotRegistered || refusal == kNotEnrolled;
}

std::optional<std::string_view> refusal_in(const std::string& reply) {
    const auto body = base::read_json<ApiError>(reply);
    if (!body) return std::nullopt;
    if (body->error == "host_trust_fetch_forbidden") return kNotRegistered;
    if (body->error == kNotEnrolled) return kNotEnrolled;
    return std::nullopt;
}

}  // namespace

std::expected<base::Thread, base::IoError> TrustWorker::start(TrustWorker worker, Duration interval) {
    auto run = [worker = std::move(worker), interval](const std::stop_token& stop) mutable {
        // When the user allows remote control, the daemon starts shortly before the app registers the host.
        // If that takes a verification code, the user may also enter it minutes later.
        const base::Backoff refused_backoff{1s, std::min(interval, kMaxRefusedDelay)};
        std::uint32_t unanswered = 0, refused = 0;
        Duration wait;
        do {
            unanswered = worker.sync(stop) ? 0 : unanswered + 1;
            refused = config_issue() ? refused + 1 : 0;
            wait = interval;
            if (refused > 0) wait = refused_backoff.after(refused);
            if (unanswered > 0) wait = kUnansweredBackoff.after(unanswered);
        } while (base::sleep_including_suspend(wait, stop));
    };
    return base::Thread::start("quillomar-host-trust-sync", std::move(run));
}

bool TrustWorker::sync(const std::stop_token& stop) {
    const SnapshotResult snapshot = sync_snapshot(stop);
    // A stored binding would otherwise admit controllers until it expires.
    if (snapshot.refusal) remove_enrollment_binding();
    Reason binding_refusal = snapshot.refusal ? std::nullopt : sync_binding(stop);
    if (!binding_refusal && load_epoch_floor().damaged()) binding_refusal = kFloorDamaged;
    if (stop.stop_requested()) return snapshot.answered;
    publish(snapshot.refusal, binding_refusal);
    // A session is ended only if the account service has answered, not if it can't be reached.
    const bool disowned = snapshot.refusal || says_host_was_removed(binding_refusal);
    if (disowned || (snapshot.verified && !binding_refusal)) end_withdrawn_session();
    return snapshot.answered;
}

TrustWorker::SnapshotResult TrustWorker::sync_snapshot(const std::stop_token& stop) {
    const auto reply = service_->fetch_host_document(HostDocumentKind::TrustSnapshot, stop);
    if (!reply) {
        fmt::print(stderr, "[trust-sync] fetch failed for host_id={}: {}\n", service_->host_id(),
                   message(reply.error()));
        return {.answered = false};
    }
    if (!reply->ok()) {
        const Reason refusal = refusal_in(reply->body);
        fmt::print(stderr, "[trust-sync] backend status={} error={} for host_id={}\n", reply->status,
                   refusal.value_or("-"), service_->host_id());
        return {.refusal = refusal, .answered = reply->status < 500};
    }
    const std::uint64_t now_ms = base::unix_time_ms();
    const SyncOutcome outcome = sync_trust_snapshot(reply->body, account_, now_ms);
    if (const auto* rejected = std::get_if<sync_outcome::Rejected>(&outcome)) {
        fmt::print(stderr, "[trust-sync] fetched snapshot rejected: {}\n", rejected->reason);
        return {};
    }
    std::uint64_t epoch = 0;
    if (const auto* applied = std::get_if<sync_outcome::Applied>(&outcome)) {
        epoch = applied->epoch;
        // The account service signs the same snapshot again for each request.
        if (std::exchange(logged_epoch_, epoch) != epoch)
            fmt::print(stderr, "[trust-sync] applied newer snapshot epoch={}\n", epoch);
    } else {
        epoch = std::get<sync_outcome::NotNewer>(outcome).stored_epoch;
        if (epoch == 0) return {};
    }
    record_trust_status({true, epoch, now_ms});
    return {{}, true};
}

TrustWorker::Reason TrustWorker::sync_binding(const std::stop_token& stop) {
    const auto account_number = host_account_number();
    if (!account_number) return "account_number_not_configured";
    const auto host = loaded_host_identity();
    if (!host) return "host_identity_unavailable";
    BindingExpectation expected{account_.keys, *account_number, *host, base::unix_time_ms()};
    const EnrollmentStatus stored = load_enrollment_binding(expected);
    if (!stored || expected.now_ms >= stored->fetched_at_ms + kBindingLifetimeMs) {
        const Reason refusal = fetch_binding(expected, stop);
        if (refusal && (says_host_was_removed(refusal) || !stored)) return refusal;
        expected.now_ms = base::unix_time_ms();
    }
    const EnrollmentStatus status = load_enrollment_binding(expected);
    return status ? std::nullopt : Reason(status.error());
}

/// Fetches the enrolment binding. Returns the reason if the service refuses it or sends an invalid one, and
/// std::nullopt if the service didn't answer.
TrustWorker::Reason TrustWorker::fetch_binding(BindingExpectation expected, const std::stop_token& stop) {
    const auto unavailable = [](const std::string& why) -> Reason {
        fmt::print(stderr, "[trust-sync] enrollment binding fetch unavailable: {}\n", why);
        return std::nullopt;
    };
    const auto refused = [](std::string_view reason) -> Reason {
        fmt::print(stderr, "[trust-sync] enrollment binding from the server refused: {}\n", reason);
        return reason;
    };
    const auto reply = service_->fetch_host_document(HostDocumentKind::EnrollmentBinding, stop);
    expected.now_ms = base::unix_time_ms();  // the answer may have been signed a moment ago
    if (!reply) return unavailable(message(reply.error()));
    if (reply->status == 403 || reply->status == 404) {
        remove_enrollment_binding();
        return reply->status == 403 ? kNotRegistered : kNotEnrolled;
    }
    if (!reply->ok()) return unavailable(fmt::format("status {}", reply->status));
    const auto response = base::read_json<Response>(reply->body);
    const auto binding = response
                             ? decode_binding(response->host_binding_body, response->host_binding_signature)
                             : fail(response.error());
    if (!binding) return refused("enrollment_binding_malformed");
    if (const auto verified = verify_enrollment_binding(*binding, expected); !verified)
        return refused(verified.error());
    if (const auto stored = store_enrollment_binding(*binding, expected.now_ms); !stored)
        return unavailable("store failed: " + stored.error());
    return std::nullopt;
}

void TrustWorker::publish(Reason snapshot_refusal, Reason binding_refusal) {
    const bool observed = trust_binding_mode() == TrustBindingMode::Observe;
    const Reason refusal = snapshot_refusal ? snapshot_refusal : binding_refusal;
    record_config_issue(refusal);
    if (!refusal) {
        if (log_.forget("refusal"))
            fmt::print(stderr, "[trust-sync] enrollment verified for host_id={}\n", service_->host_id());
        return;
    }
    if (snapshot_refusal || !observed) record_trust_status({false, 0, base::unix_time_ms()});

    if (!log_.allows("refusal", std::string(*refusal), kRefusalLogInterval, base::monotonic_now())) return;
    fmt::print(stderr, "[trust-sync] THIS HOST ADMITS NO CONTROLLER{}: {} (host_id={}). {}\n",
               observed ? " once enforced (observe mode)" : "", *refusal, service_->host_id(),
               refusal == kFloorDamaged
                   ? "It is waiting for a newly signed trust snapshot."
                   : "Enroll it from the Quillomar app with a one-time verification code.");
}

void TrustWorker::end_withdrawn_session() {
    const auto current = admission_->blocking_admission(base::monotonic_now());
    if (!current || current->identity.kind != AdmissionIdentity::Kind::ControllerKey) return;
    const auto trust = HostTrust::load();
    if (!trust) return;
    const auto keys = trust->keys_for(service_->host_id());
    if (std::find(keys.begin(), keys.end(), current->identity.key) != keys.end()) return;
    fmt::print(
        stderr,
        "[trust-sync] the account no longer trusts the controller of the running session; ending it\n");
    admission_->end_admission(current->id);
}

}  // namespace quillomar::host

#include "pop/federation/fed_hosts.h"

#include <algorithm>

#include "crypto/identifiers.h"
#include "pop/federation/fed_proof.h"

namespace quillomar::pop {
namespace {

constexpr std::size_t kMaxHosts = 4096;
constexpr std::size_t kMaxPerHost = 8;  // limit per host, for attempts and for sessions
constexpr Duration kLifetime = 15s;

/// Returns the reason why the controller may not control a host with this regime, or an empty string if it
/// may.
std::string_view refusal_of(const AttachRegime& regime, const protocol::FedAttemptOpen& open,
                            std::uint64_t now_ms) {
    if (const auto* trusted = std::get_if<TrustedControllers>(&regime)) {
        const auto& keys = trusted->keys;
        const bool known = std::find(keys.begin(), keys.end(), open.controller_public_key) != keys.end();
        return known ? "" : "token_untrusted_key";
    }
    if (std::holds_alternative<RendezvousOnly>(regime)) return "rendezvous_only_no_controller";
    return authorize_controller(std::get<AdmittedSnapshot>(regime), open.controller_public_key, open.host_id,
                                now_ms);
}

}  // namespace

void FedHosts::Host::sweep(Instant now) {
    std::erase_if(attempts, [&](const auto& entry) { return now - entry.second.created > kLifetime; });
    std::erase_if(proofs, [&](const auto& entry) { return now - entry.second > kLifetime; });
}

FedHosts::FedHosts(Home home, const HostBindings& bindings) : home_(std::move(home)), bindings_(bindings) {
    std::array<std::uint8_t, 4> epoch;
    crypto::fill_random(epoch);
    epoch_ = base::ByteReader(epoch).u32();
    crypto::fill_random(admission_key_.mutable_view());
}

std::expected<FedAttempt, std::string_view> FedHosts::open(const protocol::FedAttemptOpen& open,
                                                           StreamRef stream, Instant now,
                                                           std::uint64_t now_ms) {
    const auto binding = bindings_.find(open.connection_id);
    if (!binding || crypto::derive_device_id_hex(binding->host_key) != open.host_id)
        return fail("unknown_host");
    if (auto refusal = refusal_of(*binding->regime, open, now_ms); !refusal.empty()) return fail(refusal);

    std::lock_guard lock(hosts_lock_);
    if (!hosts_.contains(open.host_id) && hosts_.size() >= kMaxHosts) return fail("capacity_exceeded");
    Host& host = hosts_[open.host_id];
    host.sweep(now);
    if (host.attempts.contains(key_of(open))) return fail("duplicate_attempt");
    if (host.attempts.size() >= kMaxPerHost || challenges_ == UINT32_MAX) return fail("capacity_exceeded");

    FedAttempt attempt{open, binding->generation, std::uint64_t{epoch_} << 32 | challenges_++, {}, now};
    attempt.challenge = challenge_for(attempt, stream);
    host.attempts.emplace(key_of(open), attempt);
    return attempt;
}

std::expected<FedAdmission, std::string_view> FedHosts::admit(const FedAttempt& attempt, ByteView bytes,
                                                              TcpRelay& tcp, Instant now,
                                                              std::uint64_t now_ms) {
    crypto::Signature proof;
    if (bytes.size() != proof.size()) return fail("bad proof length");
    std::copy(bytes.begin(), bytes.end(), proof.begin());

    TRY_DO(check_pending(attempt, proof, now));
    const protocol::FedAttemptOpen& open = attempt.open;
    const FedProofTerms terms{open.connection_id,   open.host_id, open.controller_public_key,
                              open.candidate_nonce, home_.region, home_.relay_addr,
                              attempt.challenge};
    if (!verify_fed_proof(terms, proof)) return fail("bad_signature");
    TRY_DO(check_fed_attempt_policy(attempt, now_ms));
    const auto attach_nonce = tcp.waiting_host(open.connection_id);
    if (!attach_nonce) return fail("no_live_attach");

    std::lock_guard lock(hosts_lock_);
    const auto found = hosts_.find(open.host_id);
    // The state may have changed during the check. In that case, the attempt no longer exists.
    if (found == hosts_.end() || found->second.attempts.erase(key_of(open)) == 0) return fail("no_attempt");
    Host& host = found->second;
    if (host.admitted.size() >= kMaxPerHost) return fail("capacity_exceeded");
    host.proofs.emplace(proof, now);
    host.admitted.emplace(attempt.challenge_id, std::weak_ptr<const base::TcpStream>());
    return FedAdmission{attempt.challenge_id, open.connection_id, open.host_id, *attach_nonce};
}

bool FedHosts::join(const FedAdmission& admission, const std::shared_ptr<const base::TcpStream>& leg) {
    std::lock_guard lock(hosts_lock_);
    const auto host = hosts_.find(admission.host_id);
    if (host == hosts_.end()) return false;
    const auto session = host->second.admitted.find(admission.challenge_id);
    if (session == host->second.admitted.end()) return false;
    session->second = leg;
    return true;
}

void FedHosts::release(const FedAdmission& admission) {
    std::lock_guard lock(hosts_lock_);
    if (auto host = hosts_.find(admission.host_id); host != hosts_.end())
        host->second.admitted.erase(admission.challenge_id);
}

void FedHosts::forget_attempts(const std::string& host_id) {
    std::lock_guard lock(hosts_lock_);
    if (auto host = hosts_.find(host_id); host != hosts_.end()) host->second.attempts.clear();
}

void FedHosts::remove(const std::string& host_id) {
    std::lock_guard lock(hosts_lock_);
    const auto host = hosts_.find(host_id);
    if (host == hosts_.end()) return;
    for (const auto& [challenge_id, joined] : host->second.admitted) {
        if (auto leg = joined.lock()) leg->shut_down();  // its tunnel sees the end
    }
    hosts_.erase(host);
}

std::size_t FedHosts::sessions(const std::string& host_id) const {
    std::lock_guard lock(hosts_lock_);
    const auto host = hosts_.find(host_id);
    return host == hosts_.end() ? 0 : host->second.admitted.size();
}

void FedHosts::sweep(Instant now) {
    std::lock_guard lock(hosts_lock_);
    for (auto host = hosts_.begin(); host != hosts_.end();) {
        host->second.sweep(now);
        host = host->second.empty() ? hosts_.erase(host) : std::next(host);
    }
}

std::size_t FedHosts::size() const {
    std::lock_guard lock(hosts_lock_);
    return hosts_.size();
}

FedHosts::AttemptKey FedHosts::key_of(const protocol::FedAttemptOpen& open) {
    return {open.connection_id, open.controller_public_key, open.candidate_nonce};
}

/// Returns a challenge that only this relay can calculate, so it doesn't have to store it.
protocol::Nonce32 FedHosts::challenge_for(const FedAttempt& attempt, StreamRef stream) const {
    protocol::RelayWriter message("ZQ-FED-HOME-CHALLENGE-v1");
    message.u64(attempt.open.connection_id).bytes(attempt.open.controller_public_key);
    message.bytes(attempt.open.candidate_nonce).u64(attempt.challenge_id);
    message.u32(stream.id).u64(stream.generation);
    // HKDF-Extract is HMAC-SHA-256.
    const crypto::Secret32 mac = crypto::default_suite().hkdf_extract(admission_key_.view(), message.take());
    return base::ByteReader(mac.view()).array<32>();
}

Outcome<std::string_view> FedHosts::check_pending(const FedAttempt& attempt, const crypto::Signature& proof,
                                                  Instant now) {
    std::lock_guard lock(hosts_lock_);
    const auto host = hosts_.find(attempt.open.host_id);
    if (host == hosts_.end()) return fail("no_attempt");
    auto& attempts = host->second.attempts;
    const auto pending = attempts.find(key_of(attempt.open));
    if (pending == attempts.end()) return fail("no_attempt");
    if (pending->second.challenge_id != attempt.challenge_id) return fail("attempt_mismatch");
    const auto accepted = host->second.proofs.find(proof);
    if (accepted != host->second.proofs.end() && now - accepted->second <= kLifetime) return fail("replay");
    if (now - pending->second.created > kLifetime) {
        attempts.erase(pending);
        return fail("expired");
    }
    return {};
}

Outcome<std::string_view> FedHosts::check_fed_attempt_policy(const FedAttempt& attempt,
                                                             std::uint64_t now_ms) const {
    const auto binding = bindings_.find(attempt.open.connection_id);
    if (!binding || crypto::derive_device_id_hex(binding->host_key) != attempt.open.host_id)
        return fail("host_id_bridge_mismatch");
    if (auto refusal = refusal_of(*binding->regime, attempt.open, now_ms); !refusal.empty())
        return fail(refusal);
    if (binding->generation != attempt.admission_generation) return fail("generation_changed");
    return {};
}

}  // namespace quillomar::pop

#include "pop/tcp/client_authorization.h"

#include <algorithm>

#include "base/result.h"
#include "pop/request_logs.h"
#include "protocol/relay/relay_texts.h"

namespace quillomar::pop {
namespace {

/// Returns an empty string if the authorization is recent and was signed for this connection.
std::string_view fault_of(const protocol::TcpAttach& attach,
                          const std::optional<protocol::Nonce32>& challenge, ClientAuthzReplayCache& replays,
                          std::uint64_t now_us) {
    const protocol::TcpClientAuthorization& authorization = *attach.authorization;
    const auto [earlier, later] = std::minmax(authorization.timestamp_us, now_us);
    if (later - earlier > ClientAuthzReplayCache::kLifetimeUs) return "token_stale";
    if (!challenge) {
        return authorization.challenge_nonce ? "token_unrequested_challenge" : "token_challenge_required";
    }
    if (!authorization.challenge_nonce) return "token_challenge_missing";
    if (authorization.challenge_nonce != challenge) return "token_challenge_mismatch";
    if (!crypto::default_suite().ed25519_verify(
            authorization.controller_public_key,
            protocol::tcp_client_candidate_authz_preimage_v2(attach, authorization),
            authorization.signature)) {
        return "token_invalid";
    }
    return replays.record(authorization, now_us) ? "" : "token_replay";
}

}  // namespace

std::expected<std::optional<AuthorizedController>, std::string_view> check_client_attach_authz(
    const protocol::TcpAttach& attach, const AttachRegime& regime,
    const std::optional<protocol::Nonce32>& challenge, ClientAuthzReplayCache& replays,
    std::uint64_t now_us) {
    const auto log = [&](std::string_view reason, std::string_view detail = "") {
        refused_log.line("tcp relay attach cid={}: {}{}\n", protocol::cid_text(attach.connection_id), reason,
                         detail);
    };
    if (std::holds_alternative<RendezvousOnly>(regime)) {
        constexpr std::string_view kReason = "rendezvous_only_no_controller";
        log(kReason, attach.authorization ? " (token presented)" : " (anonymous)");
        return fail(kReason);
    }

    const auto* trusted = std::get_if<TrustedControllers>(&regime);
    if (trusted && !attach.authorization) return std::nullopt;
    // If a host lists its controllers itself, it also decides about unknown ones.
    const auto refuse =
        [&](std::string_view reason) -> std::expected<std::optional<AuthorizedController>, std::string_view> {
        log(reason);
        if (trusted) return std::nullopt;
        return fail(reason);
    };
    if (!attach.authorization) return refuse("v4_missing_client_authz");

    const crypto::Ed25519PublicKey& key = attach.authorization->controller_public_key;
    if (trusted) {
        if (std::ranges::find(trusted->keys, key) == trusted->keys.end())
            return refuse("token_untrusted_key");
    } else if (const auto reason = authorize_controller(std::get<AdmittedSnapshot>(regime), key,
                                                        attach.host_id, now_us / 1000);
               !reason.empty()) {
        log("v4_policy_deny reason=", reason);
        return fail(reason);
    }
    if (const auto fault = fault_of(attach, challenge, replays, now_us); !fault.empty()) return refuse(fault);
    return AuthorizedController{key, attach.authorization->candidate_nonce};
}

bool ClientAuthzReplayCache::record(const protocol::TcpClientAuthorization& authorization,
                                    std::uint64_t now_us) {
    while (!by_age_.empty() && by_age_.front().recorded_us + 2 * kLifetimeUs < now_us) {
        forget(by_age_.begin());
    }
    const Entry entry(authorization.controller_public_key, authorization.signature);
    if (entries_.contains(entry)) return false;
    if (each_.of(entry.first) >= kMaxPerController) {
        forget(std::ranges::find(by_age_, entry.first,
                                 [](const Recorded& recorded) { return recorded.entry.first; }));
    } else if (by_age_.size() >= kMaxEntries) {
        forget(by_age_.begin());
    }
    by_age_.push_back({now_us, entry});
    entries_.insert(entry);
    each_.add(entry.first);
    return true;
}

void ClientAuthzReplayCache::forget(const std::deque<Recorded>::iterator& recorded) {
    const Entry entry = recorded->entry;
    by_age_.erase(recorded);
    entries_.erase(entry);
    each_.remove(entry.first);
}

}  // namespace quillomar::pop

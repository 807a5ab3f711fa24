#include "pop/tcp/attach_checks.h"

#include <fmt/format.h>

#include "crypto/identifiers.h"
#include "protocol/relay/relay_texts.h"

namespace quillomar::pop {
namespace {

template <typename... Args>
auto refuse(std::uint64_t connection_id, fmt::format_string<Args...> form, Args&&... args) {
    return fail(fmt::format(" cid={}: {}", protocol::cid_text(connection_id),
                            fmt::format(form, std::forward<Args>(args)...)));
}

bool is_known_role(std::string_view role) { return role == "host" || role == "client"; }

bool matches_host_id(const protocol::TcpAttachChallengeRequest& leg) {
    const auto derived = crypto::derive_connection_id(leg.host_id);
    return derived && *derived == leg.connection_id;
}

}  // namespace

bool AttachChecks::names_this_relay(const protocol::TcpAttachChallengeRequest& leg) const {
    return leg.region == place_.region && leg.relay_addr == place_.advertised;
}

std::expected<IssuedChallenge, std::string> AttachChecks::check_challenge_request(
    const protocol::Frame& frame, const base::IpAddress& source, Instant now) {
    const auto request = protocol::decode_tcp_attach_chreq_v1(frame.payload);
    if (!request) return fail(": bad challenge request: " + request.error().detail);
    const std::uint64_t cid = request->connection_id;
    if (cid != frame.connection_id) return fail(std::string(" chreq cid mismatch"));
    if (!is_known_role(request->role)) {
        return refuse(cid, "challenge request bad role {}", base::printable(request->role));
    }
    if (!names_this_relay(*request)) return refuse(cid, "challenge request listener binding mismatch");
    if (!matches_host_id(*request)) return refuse(cid, "challenge request host_id binding mismatch");
    const bool is_known_host = request->role == "host" && bindings_.find(cid);
    if (!challenge_requests_.allow({is_known_host ? cid : 0, source.subscriber()}, now))
        return refuse(cid, "challenge request rate limited");
    IssuedChallenge challenge{cid, {}, request->role == "host"};
    crypto::fill_random(challenge.nonce);
    return challenge;
}

std::expected<AcceptedAttach, std::string> AttachChecks::check_attach(
    const protocol::Frame& frame, const base::IpAddress& source,
    const std::optional<IssuedChallenge>& challenge, Instant now) {
    auto attach = protocol::decode_tcp_attach(frame.payload);
    if (!attach) return fail(": bad attach payload: " + attach.error().detail);
    const std::uint64_t cid = attach->connection_id;
    if (cid != frame.connection_id) return fail(std::string(" cid mismatch"));
    if (!is_known_role(attach->role)) return refuse(cid, "bad role {}", base::printable(attach->role));
    if (!names_this_relay(*attach)) {
        return refuse(cid, "listener binding mismatch role={}", attach->role == "host" ? "Host" : "Client");
    }
    if (!matches_host_id(*attach)) return refuse(cid, "host_id binding mismatch");
    auto binding = bindings_.find(cid);
    if (!binding) return refuse(cid, "unauthorized");

    AcceptedAttach accepted{*std::move(attach), *std::move(binding), std::nullopt};
    TRY_DO(accepted.is_host() ? check_host(accepted) : check_client(accepted, source, challenge, now));
    return accepted;
}

Outcome<std::string> AttachChecks::check_host(const AcceptedAttach& host) {
    const protocol::TcpAttach& attach = host.attach;
    const std::uint64_t now_us = base::unix_time_us();
    const auto [earlier, later] = std::minmax(attach.timestamp_us, now_us);
    if (later - earlier > protocol::kMessageLifetimeUs)
        return refuse(attach.connection_id, "stale timestamp");
    if (!crypto::default_suite().ed25519_verify(
            host.binding.host_key, protocol::tcp_attach_preimage(attach, attach.timestamp_us, attach.nonce),
            attach.signature)) {
        return refuse(attach.connection_id, "bad host signature");
    }
    const auto replay = host_attaches_.check(attach.host_id, attach.nonce, attach.timestamp_us, now_us);
    if (!replay.empty()) return refuse(attach.connection_id, "host replay: {}", replay);
    return {};
}

Outcome<std::string> AttachChecks::check_client(AcceptedAttach& client, const base::IpAddress& source,
                                                const std::optional<IssuedChallenge>& challenge,
                                                Instant now) {
    const std::uint64_t cid = client.attach.connection_id;
    const base::IpAddress subscriber = source.subscriber();
    if (!attaches_to_host_.allow({cid, subscriber}, now) || !attaches_.allow(subscriber, now))
        return refuse(cid, "client attach rate limited");
    if (!grants_.has(cid, source, now)) return refuse(cid, "missing client grant");
    const auto authorized = check_client_attach_authz(
        client.attach, *client.binding.regime, challenge ? std::optional(challenge->nonce) : std::nullopt,
        client_authorizations_, base::unix_time_us());
    if (!authorized) return refuse(cid, "v4_reject reason={}", authorized.error());
    client.controller = *authorized;
    return {};
}

}  // namespace quillomar::pop

#include "host/session/replacement.h"

#include <fmt/format.h>

#include <algorithm>

#include "transport/handshake_frames.h"

namespace quillomar::host {
namespace {

using protocol::PayloadType;
using transport::ClientAuthVerdict;
using transport::HostFsmState;
using transport::HostHandshake;

constexpr std::size_t kMaxPeers = 16;

}  // namespace

void Replacement::log_dropped(const base::SocketAddress& source, std::string_view reason, Instant now) const {
    if (!unauthenticated_log_.allows_line(now)) return;
    fmt::print(stderr, "    [session] replacement ClientHello from {} dropped: {}\n", source.text(), reason);
}

void Replacement::on_client_hello(const ReceivedFrame& received, Instant now) {
    const base::SocketAddress& source = received.source;
    if (pending_ && pending_->link.peer != source) {
        return log_dropped(source, "another replacement is in progress", now);
    }
    if (pending_ && pending_->client_hello == received.frame.payload) {
        (void)pending_->link.send_host_hello(pending_->handshake);
        return;
    }
    const auto hello = pass_gate(received, now);
    if (!hello) return;
    if (should_yield_to(*hello, now)) return context_.admission->end_admission(session_.ticket.id());
    auto answered = answer(*hello, source, now);
    const std::uint64_t connection_id = session_.link.connection_id;
    if (!answered) {
        if (unauthenticated_log_.allows_line(now)) {
            fmt::print(stderr,
                       "    [session] ignoring unauthenticated replacement ClientHello for active "
                       "cid={:#018x}: {}\n",
                       connection_id, answered.error());
        }
        return refuse(source);
    }
    pending_.emplace(*std::move(answered));
    fmt::print(stderr, "    [session] replacement from {} pending ClientAuth for active cid={:#018x}\n",
               source.text(), connection_id);
}

std::optional<protocol::ClientHelloV3> Replacement::pass_gate(const ReceivedFrame& received,
                                                              Instant now) const {
    const UnencryptedLink link{session_.link.listener, received.source, session_.link.connection_id};
    auto hello = link.pass_gate(*context_.gate, received.frame, now);
    if (hello) return *std::move(hello);
    if (!hello.error().empty()) {
        log_dropped(received.source, hello.error(), now);
    } else if (unauthenticated_log_.allows_line(now)) {
        fmt::print(stderr, "    [session] issued replacement retry cookie to {}\n", received.source.text());
    }
    return std::nullopt;
}

/// Returns true if this session's controller has probably crashed, and another trusted controller tries to
/// connect through the same relay. The session then ends, and the other controller is admitted when it tries
/// again.
bool Replacement::should_yield_to(const protocol::ClientHelloV3& hello, Instant now) const {
    const auto blocking_admission = context_.admission->blocking_admission(now);
    if (!blocking_admission || blocking_admission->id != session_.ticket.id() ||
        !blocking_admission->is_silent(now))
        return false;
    if (hello.is_signed_by(session_.controller.key)) return false;
    const auto trust = context_.trust();
    if (!trust || !trust->check_enrolled()) return false;
    const auto keys = trust->keys_for(session_.host.device_id);
    return std::ranges::any_of(keys, [&](const auto& key) { return hello.is_signed_by(key); });
}

Outcome<std::string> Replacement::check_still_trusted(std::string_view refusal) const {
    TRY(const HostTrust trust, context_.trust());
    TRY_DO(trust.check_enrolled());
    const auto keys = trust.keys_for(session_.host.device_id);
    if (std::ranges::find(keys, session_.controller.key) == keys.end()) return fail(std::string(refusal));
    return {};
}

std::expected<Replacement::Pending, std::string> Replacement::answer(const protocol::ClientHelloV3& hello,
                                                                     const base::SocketAddress& source,
                                                                     Instant now) const {
    if (session_.controller.kind != AdmissionIdentity::Kind::ControllerKey) {
        return fail(
            std::string("session was admitted via password / one-time code; a reconnect must go through "
                        "fresh admission"));
    }
    const std::uint64_t connection_id = session_.link.connection_id;
    ReplacementAttempts& attempts = *context_.replacements;
    // Behind a relay, other controllers have the same address as the session's own one. Only they are
    // throttled. The gate limits the number of signatures that have to be checked.
    const bool own_controller = hello.is_signed_by(session_.controller.key);
    if (const auto wait = attempts.required_delay(connection_id, source.ip, now); wait && !own_controller) {
        return fail(fmt::format("replacement ClientHello throttled for {}ms", *wait / 1ms));
    }
    const std::string_view untrusted =
        "replacement ClientHello signature not trusted: not signed by this session's controller";
    const auto trusted = own_controller ? check_still_trusted(untrusted) : fail(std::string(untrusted));
    if (!trusted) {
        attempts.failed(connection_id, source.ip, now);
        return fail(trusted.error());
    }
    attempts.succeeded(connection_id, source.ip);

    auto handshake = HostHandshake::answer(hello, connection_id, session_.host);
    if (!handshake) return fail("replacement " + handshake.error());
    const UnencryptedLink link{session_.link.listener, source, connection_id};
    TRY_DO(link.send_host_hello(*handshake));
    return Pending{link, hello.message, *std::move(handshake), now + UnencryptedLink::kClientAuthWait};
}

std::optional<Replacement::NewConnection> Replacement::on_client_auth(const ReceivedFrame& received,
                                                                      Instant now) {
    drop_expired(now);
    if (!pending_ || pending_->link.peer != received.source) return std::nullopt;
    const protocol::Frame& frame = received.frame;
    const auto judgement =
        pending_->handshake.judge(frame.payload, std::span(&session_.controller.key, 1), false);
    const bool matches = frame.connection_id == session_.link.connection_id &&
                         frame.session_marker == protocol::Frame::kMarkerV2 && judgement &&
                         judgement->verdict == ClientAuthVerdict::Ok;
    if (!matches) {
        if (unauthenticated_log_.allows_line(now)) {
            fmt::print(stderr,
                       "    [session] ClientAuth from {} does not match the pending replacement; ignored\n",
                       received.source.text());
        }
        return std::nullopt;
    }
    Pending pending = *std::move(pending_);
    pending_.reset();
    auto moved = complete(pending, frame.payload);
    if (!moved) {
        fmt::print(stderr,
                   "    [session] replacement ClientAuth from {} refused for active cid={:#018x}: {}\n",
                   received.source.text(), frame.connection_id, moved.error());
        refuse(received.source);
        return std::nullopt;
    }
    if (std::ranges::find(peers_, received.source) == peers_.end()) peers_.push_back(received.source);
    if (peers_.size() > kMaxPeers) peers_.pop_front();
    return *std::move(moved);
}

std::expected<Replacement::NewConnection, std::string> Replacement::complete(Pending& pending,
                                                                             ByteView client_auth) const {
    TRY_DO(check_still_trusted(
        "replacement refused: this session's controller is no longer trusted for this host"));
    if (!context_.admission->is_current(session_.ticket)) {
        return fail(std::string("replacement refused: session no longer holds host admission"));
    }
    auto step = [](std::string error) { return fail("replacement " + std::move(error)); };
    if (auto accepted = pending.handshake.accept(client_auth, ClientAuthVerdict::Ok); !accepted) {
        return step(accepted.error());
    }
    auto answer = pending.link.send_host_auth(pending.handshake, client_auth);
    if (!answer) return step(answer.error());
    if (pending.handshake.state() != HostFsmState::Active) {
        return step("host FSM not Active: " + base::debug(pending.handshake.state()));
    }
    auto sessions = pending.handshake.derive_sessions();
    if (!sessions) return step(sessions.error());
    return NewConnection{*std::move(sessions), *std::move(answer), pending.link.peer};
}

void Replacement::drop_expired(Instant now) {
    if (!pending_ || now < pending_->expires) return;
    fmt::print(stderr, "    [session] pending replacement expired without ClientAuth\n");
    pending_.reset();
}

/// Notifies the sender that the host is busy, unless the address belongs to the session's own controller,
/// which must not receive unencrypted refusals. At a relay's address, the sender is always notified, because
/// the relay can tell the controllers apart.
void Replacement::refuse(const base::SocketAddress& source) const {
    const auto is_among = [&](const auto& addresses) {
        return std::ranges::find(addresses, source) != addresses.end();
    };
    if (is_among(peers_) && !is_among(context_.relays)) return;
    UnencryptedLink{session_.link.listener, source, session_.link.connection_id}.refuse(
        AdmissionRefusal::Busy);
}

}  // namespace quillomar::host

#include "host/session/session_handshake.h"

#include <fmt/format.h>
#include <sodium.h>

#include <algorithm>
#include <variant>

#include "base/hex.h"
#include "host/link/control_messages.h"
#include "host/service/auth_audit.h"
#include "host/session/access_password.h"
#include "host/session/stage_log.h"
#include "host/session/unencrypted_link.h"
#include "protocol/handshake/auth_password.h"
#include "protocol/handshake/handshake_records.h"

namespace quillomar::host {
namespace {

using protocol::Frame;
using protocol::PayloadType;
using transport::ClientAuthVerdict;
using transport::HostFsmState;
using transport::HostHandshake;

constexpr std::size_t kMinCookieSize = 64;  // the gate has already rejected a ClientHello without a cookie

/// Parses and checks the ClientHello in this frame.
std::expected<protocol::ClientHelloV3, std::string> read_client_hello(const Frame& frame,
                                                                      std::uint64_t expected_connection_id) {
    if (frame.payload_type != PayloadType::HsClientHello) {
        return fail("expected HsClientHello, got " + base::debug(frame.payload_type));
    }
    if (frame.payload.size() < kMinClientHelloSize) {
        return fail(fmt::format("ClientHello body wrong length: {} bytes", frame.payload.size()));
    }
    TRY(protocol::ClientHelloV3 hello, protocol::parse_client_hello_v3(frame.payload));
    if (hello.cookie.size() < kMinCookieSize) {
        return fail(std::string("initial ClientHelloV3 missing verified source-address cookie"));
    }
    if (frame.connection_id != expected_connection_id) {
        return fail(
            fmt::format("ClientHello connection id {:#018x} is not this host's; refused before HostHello",
                        frame.connection_id));
    }
    return hello;
}

/// The identity of the controller according to its ClientAuth, and the trust settings that were used to check
/// it.
struct IdentifiedController {
    HostTrust trust;
    AdmissionIdentity controller;
};

bool is_signed_by_any(const protocol::ClientHelloV3& hello, std::span<const crypto::Ed25519PublicKey> keys) {
    return std::ranges::any_of(keys, [&](const auto& key) { return hello.is_signed_by(key); });
}

std::expected<IdentifiedController, ClientAuthRefusal> judge_client_auth(
    const UnencryptedLink& link, const protocol::ClientHelloV3& hello, const HostHandshake& handshake,
    const Frame& client_auth, HostTrust trust, std::string_view host_id, DeferredLog& log) {
    if (client_auth.connection_id != link.connection_id || client_auth.session_marker != Frame::kMarkerV2) {
        return fail(std::string("ClientAuth frame binding mismatch"));
    }
    const auto keys = trust.keys_for(host_id);
    // If the ClientHello is signed with a trusted key, the ClientAuth must be signed with it, too. Otherwise
    // a forged ClientAuth could have a trusted controller rejected, or treated as one that needs a password.
    const bool known = is_signed_by_any(hello, keys);
    TRY(const HostHandshake::Judgement judgement,
        handshake.judge(client_auth.payload, keys, trust.accepts_passwords() && !known));
    log.print(stderr,
              "    [trust-debug] controller_worker ClientAuth: trusted_controllers={} allow_password={} "
              "verdict={} my_host_id={}\n",
              trust.controllers.size(), trust.accepts_passwords(), base::debug(judgement.verdict), host_id);
    if (judgement.verdict == ClientAuthVerdict::VerificationFailed) {
        std::string why = "ClientAuth signature not trusted";
        if (trust.enrollment_refusal) {
            why += fmt::format(
                ": this host identity is not enrolled in the account ({}); no controller is admitted, "
                "password / one-time code included",
                *trust.enrollment_refusal);
        }
        return fail(ClientAuthRefusal(std::move(why), !known || link.listener.reliable_ordered()));
    }
    const AdmissionIdentity controller = judgement.controller_key
                                             ? AdmissionIdentity::controller(*judgement.controller_key)
                                             : AdmissionIdentity::password();
    return IdentifiedController{std::move(trust), controller};
}

/// Fails if the session's relay connection has timed out, because the controller could no longer be reached.
bool commit_admission(const SessionStartContext& context, const AdmissionTicket& ticket) {
    if (context.attach) {
        if (const auto committed = context.attach->deadline().commit(base::monotonic_now()); !committed) {
            fmt::print(stderr, "    [admission] not committed: this POP attach is over ({})\n",
                       committed.error().message());
            return false;
        }
    }
    return context.admission->commit_admission(ticket);
}

std::expected<AdmissionTicket, std::string> claim_host(const UnencryptedLink& link,
                                                       const SessionStartContext& context,
                                                       const AdmissionIdentity& controller) {
    auto ticket = HostAdmission::begin(context.admission, base::monotonic_now(), controller);
    if (!ticket) {
        link.refuse(ticket.error());
        if (ticket.error() == AdmissionRefusal::DiagnosticModeRefusesAll) {
            return fail(
                std::string("admission refused: diagnostic mode (QUILLOMAR_HOST_V4_REGISTRATION off): this "
                            "host refuses every session"));
        }
        return fail(fmt::format("host busy: admission refused ({}); another controller holds this host",
                                base::debug(ticket.error())));
    }
    const bool by_key = controller.kind == AdmissionIdentity::Kind::ControllerKey;
    if (by_key && !commit_admission(context, *ticket)) {
        return fail(std::string("admission superseded before commit"));
    }
    if (!by_key && context.attach) {
        if (const auto claimed = context.attach->deadline().claim(base::monotonic_now()); !claimed) {
            return fail("password candidate refused before HostAuth: this POP attach is over (" +
                        claimed.error().message() + ")");
        }
    }
    return *std::move(ticket);
}

Outcome<std::string> check_state(const HostHandshake& handshake, const AdmissionIdentity& controller) {
    const bool by_key = controller.kind == AdmissionIdentity::Kind::ControllerKey;
    const HostFsmState due = by_key ? HostFsmState::Active : HostFsmState::EncryptedChannelPendingPassword;
    if (handshake.state() == due) return {};
    return fail(fmt::format("host FSM not {}: {}", by_key ? "Active" : "PendingPassword",
                            base::debug(handshake.state())));
}

/// Reports refusals only.
void report_refusal(const AdmittedSession& session, const crypto::X25519PublicKey& controller_key,
                    const AuthOutcome& outcome) {
    const auto report = [&](const AuthRefusal& refusal) {
        audit_host_auth(session.host.device_id, session.link.peer.ip, controller_key, refusal);
    };
    if (const auto* denied = std::get_if<auth_outcome::Denied>(&outcome)) report({denied->failures});
    if (const auto* locked = std::get_if<auth_outcome::LockedOut>(&outcome))
        report({locked->failures, locked->remaining_ms});
}

/// Result of a handshake: an admitted controller, or a new ClientHello if the controller has started again
/// because an answer got lost.
using HandshakeEnd = std::variant<AdmittedSession, Frame>;

std::expected<HandshakeEnd, std::string> receive_password(AdmittedSession session,
                                                          const UnencryptedLink& plain,
                                                          const SessionStartContext& context,
                                                          const EffectiveHostAuth& auth,
                                                          const crypto::X25519PublicKey& controller_key) {
    std::optional<Frame> new_hello;
    const auto handle_plain_frame = [&](const ReceivedFrame& received) {
        if (session.last_answer.resend_if_repeated(received, plain.listener)) return false;
        if (received.frame.payload_type != PayloadType::HsClientHello) return false;
        if (!plain.pass_gate(*context.gate, received.frame, base::monotonic_now())) return false;
        new_hello = received.frame;
        return true;
    };
    const auto commit = [&] {
        // If the daemon has ended this session in the meantime, the controller's one-time code remains valid.
        const auto& inbox = plain.listener.inbox();
        return !(inbox && inbox->closed()) && commit_admission(context, session.ticket);
    };
    const auto admitted = handle_auth_password(
        {.link = session.link,
         .throttle = *context.passwords,
         .commit_admission = commit,
         .audit = [&](const AuthOutcome& outcome) { report_refusal(session, controller_key, outcome); },
         .handshake_frame = handle_plain_frame},
        auth);
    if (new_hello) return *std::move(new_hello);
    if (!admitted) return fail(admitted.error());
    return session;
}

std::expected<HandshakeEnd, std::string> run_handshake(const UnencryptedLink& plain, const Frame& hello_frame,
                                                       const transport::DeviceIdentity& identity,
                                                       const SessionStartContext& context,
                                                       const std::function<void()>& expect_session,
                                                       DeferredLog& log) {
    TRY(const protocol::ClientHelloV3 hello, read_client_hello(hello_frame, plain.connection_id));
    TRY(HostHandshake handshake, HostHandshake::answer(hello, plain.connection_id, identity));
    log.stage(3, "Send HostHello");
    TRY_DO(plain.send_host_hello(handshake));
    const auto trusted = context.trust();
    if (trusted && is_signed_by_any(hello, trusted->keys_for(identity.device_id))) expect_session();

    log.stage(4, "Recv ClientAuth + decapsulate");
    std::optional<IdentifiedController> identified;
    const auto identify = [&](const Frame& client_auth) -> Outcome<ClientAuthRefusal> {
        TRY(HostTrust trust, context.trust());
        TRY(identified, judge_client_auth(plain, hello, handshake, client_auth, std::move(trust),
                                          identity.device_id, log));
        return {};
    };
    TRY(Frame client_auth, plain.await_client_auth(handshake, hello_frame.payload, *context.gate, identify));
    if (!identified) return client_auth;  // the controller has started again
    const AdmissionIdentity& controller = identified->controller;
    const bool by_key = controller.kind == AdmissionIdentity::Kind::ControllerKey;
    TRY_DO(handshake.accept(client_auth.payload, by_key
                                                     ? ClientAuthVerdict::Ok
                                                     : ClientAuthVerdict::EncryptedChannelPendingPassword));
    TRY(AdmissionTicket ticket, claim_host(plain, context, controller));

    log.stage(5, "Send HostAuth + Finished");
    TRY(HostAuthAnswer last_answer, plain.send_host_auth(handshake, client_auth.payload));
    TRY_DO(check_state(handshake, controller));

    log.stage(6, "Derive HostSession (both directions)");
    TRY(HostHandshake::Sessions sessions, handshake.derive_sessions());
    AdmittedSession session{{plain.listener, std::move(sessions.send), std::move(sessions.receive),
                             plain.peer, plain.connection_id},
                            std::move(last_answer),
                            identity,
                            std::move(ticket),
                            controller};
    if (by_key) return session;
    return receive_password(std::move(session), plain, context, identified->trust.auth, hello.x25519_public);
}

}  // namespace

void AdmittedSession::answer_host_info_request(ByteView request, std::string_view label) {
    abilities = protocol::HostInfoRequestBody::decode(request);
    send_host_info(link, label);
}

std::expected<AdmittedSession, std::string> admit_controller(HostSocket& listener,
                                                             const SessionStartContext& context,
                                                             const std::function<void()>& expect_session) {
    auto received = listener.recv_frame();
    if (!received) return fail("recv ClientHello: " + base::debug(received.error()));
    const UnencryptedLink plain{listener, received->source, context.connection_id, context.client_auth_wait};
    const auto identity = context.identity();
    if (!identity) return fail("identity: " + identity.error());

    Frame hello = std::move(received->frame);
    while (true) {
        DeferredLog log;
        log.stage(1, "Wait for ClientHello");
        const bool relay = listener.reliable_ordered();
        log.print(stdout, "    ClientHello from {} transport={} reliable_ordered={}\n", plain.peer.text(),
                  relay ? "relay_tcp" : "udp", relay);
        log.stage(2, "Load persistent host identity + generate ephemeral session keys");
        log.print(stdout, "    device_id={} (key: {})\n", identity->device_id, identity->key_path.string());
        TRY(HandshakeEnd end, run_handshake(plain, hello, *identity, context, expect_session, log));
        if (auto* session = std::get_if<AdmittedSession>(&end)) {
            log.release();
            const auto key = session->controller.device();
            fmt::print(stderr, "[daemon] controller {} session started with {}\n", plain.peer.text(),
                       key ? "key " + base::to_hex(*key) : "a password or a one-time code");
            return std::move(*session);
        }
        hello = std::get<Frame>(std::move(end));
    }
}

std::expected<bool, std::string> answer_repeated_password(SessionLink& link, Frame& frame) {
    const auto opened = link.receive.decrypt_frame(frame);
    sodium_memzero(frame.payload.data(), frame.payload.size());
    // Only a frame that the controller has encrypted can be a duplicate.
    const bool genuine =
        opened || std::holds_alternative<transport::session_error::DuplicateSequence>(opened.error());
    if (!genuine) return false;
    Frame answer;
    answer.payload_type = PayloadType::AuthPassword;
    answer.payload = protocol::encode_auth_password_result({protocol::AuthPasswordResult::Code::Accepted});
    TRY_DO(link.send_frame(answer, "authorization result"));
    return true;
}

}  // namespace quillomar::host

#include "host/session/unencrypted_link.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/clock.h"
#include "transport/handshake_frames.h"

namespace quillomar::host {

using protocol::Frame;
using protocol::PayloadType;

namespace {

constexpr std::size_t kMaxSkipped = 255;
constexpr int kMaxRefusals = 3;  // the controller repeats its ClientAuth

/// A message that arrives twice within this time was duplicated by the network. If the host answered both,
/// the second answer would reach the controller while it is waiting for the next message, and some
/// controllers give up then.
constexpr Duration kMinRepeatInterval = 50ms;

/// Returns true if the host stops waiting for a valid ClientAuth after this refusal. Notifies the controller
/// if it isn't permitted. Over UDP, this takes several refusals, because a single ClientAuth could be forged.
bool ends_wait(const UnencryptedLink& link, const ClientAuthRefusal& refusal, int& refusals) {
    const bool reliable = link.listener.reliable_ordered();
    if (!refusal.notify_controller) return reliable;
    if (!reliable && ++refusals < kMaxRefusals) return false;
    (void)link.send(PayloadType::HsCandidateFailed, 4, bytes_of("candidate rejected"));
    return true;
}

std::string no_client_auth(std::size_t skipped, PayloadType last, bool last_from_peer) {
    return last_from_peer
               ? fmt::format("expected HsClientAuth, skipped {} stale/interleaved frame(s), last got {}",
                             skipped, base::debug(last))
               : fmt::format(
                     "expected HsClientAuth, skipped {} claimed-peer frame(s), last got {} from "
                     "third party",
                     skipped, base::debug(last));
}

}  // namespace

Frame control_close_frame(std::uint64_t connection_id, const protocol::ControlCloseBody& body) {
    Frame frame;
    frame.connection_id = connection_id;
    frame.payload_type = PayloadType::ControlClose;
    frame.payload = body.encode();
    return frame;
}

Outcome<std::string> UnencryptedLink::send(PayloadType type, std::uint64_t seq, ByteView message) const {
    auto send_one = [this](const Frame& frame) -> Outcome<std::string> {
        auto sent = listener.send_frame(frame, peer);
        if (!sent) return fail(base::debug(sent.error()));
        return {};
    };
    return transport::send_handshake_chunked(send_one, type, seq, message, connection_id);
}

Outcome<std::string> UnencryptedLink::send_host_hello(const transport::HostHandshake& handshake) const {
    return send(PayloadType::HsHostHello, 1, handshake.host_hello());
}

std::expected<HostAuthAnswer, std::string> UnencryptedLink::send_host_auth(
    transport::HostHandshake& handshake, ByteView client_auth) const {
    HostAuthAnswer answer{peer, {client_auth.begin(), client_auth.end()}, {}, base::monotonic_now()};
    auto send_one = [&](PayloadType type, std::uint64_t seq, Bytes message) -> Outcome<std::string> {
        answer.frames.push_back(transport::handshake_frame(connection_id, type, seq, std::move(message)));
        auto sent = listener.send_frame(answer.frames.back(), peer);
        if (!sent) return fail(fmt::format("send {}: {}", base::debug(type), base::debug(sent.error())));
        return {};
    };
    TRY(Bytes host_auth, handshake.host_auth());
    TRY_DO(send_one(PayloadType::HsHostAuth, 2, std::move(host_auth)));
    TRY(Bytes finished, handshake.finished());
    TRY_DO(send_one(PayloadType::HsFinished, 3, std::move(finished)));
    return answer;
}

bool HostAuthAnswer::resend_if_repeated(const ReceivedFrame& received, HostSocket& listener) {
    const Frame& frame = received.frame;
    if (received.source != peer || frame.payload_type != PayloadType::HsClientAuth ||
        frame.payload != client_auth) {
        return false;
    }
    const Instant now = base::monotonic_now();
    if (now - sent_at < kMinRepeatInterval) return true;
    sent_at = now;
    for (const Frame& answer : frames) (void)listener.send_frame(answer, peer);
    return true;
}

std::expected<Frame, std::string> UnencryptedLink::await_client_auth(
    const transport::HostHandshake& handshake, ByteView client_hello, ClientHelloGate& gate,
    const ClientAuthCheck& check) const {
    Instant hello_answered_at = base::monotonic_now();
    const Instant deadline = hello_answered_at + client_auth_wait;
    std::size_t skipped = 0;
    int reported_refusals = 0;
    std::optional<std::string> last_refusal;
    const auto give_up = [&](std::string reason) {
        return fail(last_refusal ? *std::move(last_refusal) : std::move(reason));
    };
    while (true) {
        auto received = listener.recv_frame(deadline);
        if (!received) {
            return give_up(
                fmt::format("recv ClientAuth after skipping {}: {}", skipped, base::debug(received.error())));
        }
        Frame& frame = received->frame;
        const bool from_peer = received->source == peer;
        const Instant now = base::monotonic_now();
        if (from_peer) ++skipped;
        if (from_peer && frame.payload_type == PayloadType::HsClientAuth) {
            auto checked = check(frame);
            if (checked) return std::move(frame);
            last_refusal = checked.error().text;
            if (ends_wait(*this, checked.error(), reported_refusals)) return give_up({});
        } else if (from_peer && frame.payload_type == PayloadType::HsClientHello) {
            if (!std::ranges::equal(frame.payload, client_hello)) {
                if (pass_gate(gate, frame, now)) return std::move(frame);
            } else if (now - hello_answered_at >= kMinRepeatInterval) {
                hello_answered_at = now;
                (void)send_host_hello(handshake);
            }
        }
        if (skipped > kMaxSkipped || now >= deadline) {
            return give_up(no_client_auth(skipped, frame.payload_type, from_peer));
        }
    }
}

std::expected<protocol::ClientHelloV3, std::string_view> UnencryptedLink::pass_gate(ClientHelloGate& gate,
                                                                                    const Frame& frame,
                                                                                    Instant now) const {
    const ClientHelloGate::Verdict verdict = gate.check(frame, peer, now);
    if (const auto* refused = std::get_if<ClientHelloGate::Refuse>(&verdict)) return fail(refused->reason);
    if (const auto* retry = std::get_if<ClientHelloGate::Retry>(&verdict)) {
        (void)send(PayloadType::HsHelloRetryCookie, 0, retry->payload);
        return fail(std::string_view());
    }
    auto hello = protocol::parse_client_hello_v3(frame.payload);
    if (!hello) return fail(std::string_view("ClientHello unparseable"));
    if (!gate.record_hello_nonce(hello->candidate_nonce, now))
        return fail(std::string_view("nonce already used"));
    return *std::move(hello);
}

void UnencryptedLink::refuse(AdmissionRefusal reason) const {
    protocol::ControlCloseBody body{protocol::ControlCloseBody::kHostBusy, std::nullopt};
    if (reason == AdmissionRefusal::LocallyEnded) body.detail = protocol::ControlCloseBody::kEndedByHostsUser;
    (void)listener.send_frame(control_close_frame(connection_id, body), peer);
}

}  // namespace quillomar::host

#include "pop/tcp/attach_loop.h"

#include <algorithm>

#include "pop/federation_settings.h"
#include "pop/request_logs.h"
#include "protocol/relay/relay_frame.h"
#include "protocol/relay/relay_texts.h"
#include "transport/frame_transport.h"

namespace quillomar::pop {
namespace {

using protocol::cid_text;
using protocol::Frame;

constexpr std::string_view kFederatedTag = "ZQ-RV1-FED-ATTACH-v1";
constexpr std::string_view kChallengeRequestTag = "ZQTCP-ATTACH-CHREQ-v1";

constexpr std::size_t kMaxAttaching = 512;
constexpr std::size_t kMaxLegsPerSource = 64;
constexpr std::size_t kMaxInRendezvousStage = 128, kMaxInRendezvousStagePerSource = 8;

constexpr Duration kAttachTimeout = 5s;
constexpr Duration kMaterialTimeout = 5s;
constexpr Duration kPauseAfterFailure = 100ms;
constexpr Duration kCheckInterval = 100ms;
constexpr Duration kExpiryCheckInterval = 2s;
constexpr auto kKeepaliveIdle = 30s;
constexpr auto kKeepaliveInterval = 10s;
constexpr int kAcceptAtOnce = 64;

constexpr std::uint64_t kWakerToken = 0, kListenerToken = 1, kFirstToken = 2;

struct AnswerError {
    std::string_view step;
    std::string reason;
};
/// Sends a small answer. It is the first data that the peer receives, so it fits into the socket's buffer. If
/// it doesn't, the connection is closed.
Outcome<AnswerError> answer(const base::TcpStream& stream, const Frame& frame) {
    Bytes record;
    if (auto encoded = transport::encode_for_stream(frame, record); !encoded)
        return fail(AnswerError{"encode", base::debug(encoded.error())});
    const auto written = stream.try_write(record);
    if (!written) return fail(AnswerError{"write", "write frame: " + written.error().message()});
    if (*written < record.size()) return fail(AnswerError{"write", "write frame: no room"});
    return {};
}

Frame frame_now(std::uint64_t connection_id, Bytes payload, std::uint64_t now_us) {
    Frame frame = protocol::relay_frame(connection_id, std::move(payload));
    frame.timestamp_us = now_us;
    return frame;
}

}  // namespace

AttachLoop::AttachLoop(base::TcpListener listener, AttachChecks checks, std::size_t max_legs,
                       Dependencies dependencies)
    : listener_(std::move(listener)),
      checks_(std::move(checks)),
      dependencies_(std::move(dependencies)),
      tunnel_enabled_(fed_tunnel_enabled()),
      attaching_slots_(kMaxAttaching),
      leg_slots_(max_legs, kMaxLegsPerSource),
      rendezvous_slots_(kMaxInRendezvousStage, kMaxInRendezvousStagePerSource),
      next_token_(kFirstToken) {
    poller_.watch(waker_.fd(), kWakerToken, true, false);
}

void AttachLoop::run(const std::stop_token& stop) {
    const std::stop_callback wake(stop, [this] { waker_.wake(); });
    while (!stop.stop_requested()) {
        Instant now = base::monotonic_now();
        poller_.watch(listener_.fd(), kListenerToken, now >= accept_again_, false);
        const bool idle = attaching_.empty() && now >= accept_again_;
        const auto events = poller_.wait(now + (idle ? kExpiryCheckInterval : kCheckInterval));
        now = base::monotonic_now();
        for (const base::Poller::Ready& event : events) {
            if (event.token == kListenerToken) accept(now);
            if (event.token >= kFirstToken) read(event.token, now);
        }
        if (now - last_check_ >= kCheckInterval) check_timers(now);
    }
}

// Connections

void AttachLoop::accept(Instant now) {
    for (int i = 0; i < kAcceptAtOnce; ++i) {
        auto accepted = listener_.accept(now);
        if (accepted) {
            add(*std::move(accepted), now);
            continue;
        }
        const base::IoErrorKind kind = accepted.error().kind();
        if (kind == base::IoErrorKind::WouldBlock) return;
        refused_log.line("tcp relay accept failed: {}\n", accepted.error().message());
        if (kind == base::IoErrorKind::ConnectionAborted) continue;
        accept_again_ = now + kPauseAfterFailure;
        return;
    }
}

void AttachLoop::add(base::TcpListener::Accepted accepted, Instant now) {
    const base::IpAddress source = accepted.peer.ip;
    TcpConnSlot slot = attaching_slots_.acquire(source);
    if (!slot) {
        make_room();
        slot = attaching_slots_.acquire(source);
    }
    (void)accepted.stream.set_no_delay(true);  // failures are harmless
    (void)accepted.stream.set_keepalive(kKeepaliveIdle, kKeepaliveInterval);
    const std::uint64_t token = next_token_++;
    poller_.watch(accepted.stream.fd(), token, true, false);
    attaching_.emplace(
        token, Attaching{std::move(accepted.stream), source, std::move(slot), now, now + kAttachTimeout});
}

/// Closes a connection that hasn't sent a request yet: the oldest one of the address with the most such
/// connections.
void AttachLoop::make_room() {
    const auto rank = [&](const auto& entry) {
        const Attaching& connection = entry.second;
        return std::pair(!connection.challenge, attaching_slots_.count(connection.source));
    };
    const auto evicted = std::ranges::max_element(attaching_, {}, rank);
    if (evicted != attaching_.end()) remove(evicted->first);
}

void AttachLoop::read(std::uint64_t token, Instant now) {
    const auto found = attaching_.find(token);
    if (found == attaching_.end()) return;
    Advance step = Step::Continue;
    while (step == Step::Continue) step = advance(found->second, now);
    if (step == Step::Wait) return;
    if (!step) refused_log.line("tcp relay attach rejected{}\n", step.error());
    remove(token);
}

void AttachLoop::remove(std::uint64_t token) {
    const auto found = attaching_.find(token);
    if (const int fd = found->second.stream.fd(); fd >= 0) poller_.forget(fd);
    attaching_.erase(found);
}

void AttachLoop::check_timers(Instant now) {
    last_check_ = now;
    std::vector<std::uint64_t> late;
    for (const auto& [token, connection] : attaching_) {
        if (now >= connection.deadline) late.push_back(token);
    }
    for (const std::uint64_t token : late) {
        const Attaching& connection = attaching_.at(token);
        refused_log.line("tcp relay attach rejected{}\n",
                         read_error(connection, connection.reader.timeout_error()));
        remove(token);
    }
    if (now - last_expiry_check_ < kExpiryCheckInterval) return;
    last_expiry_check_ = now;
    dependencies_.pending.expire(now);
}

// Received frames

/// Returns the log message for the case that the next record of a connection can't be read.
std::string AttachLoop::read_error(const Attaching& connection, std::string_view error) {
    if (!connection.challenge) return fmt::format(": first frame read failed: {}", error);
    const std::string_view step = connection.push   ? "admission material"
                                  : connection.host ? "admission material: push header read"
                                                    : "post-challenge attach read failed";
    return fmt::format(" cid={}: {}: {}", cid_text(connection.challenge->connection_id), step, error);
}

AttachLoop::Advance AttachLoop::advance(Attaching& connection, Instant now) {
    if (connection.host) return receive_material(connection, now);
    auto record = connection.reader.read_frame(connection.stream);
    if (!record) return fail(read_error(connection, record.error()));
    if (!*record) return Step::Wait;
    const auto frame = Frame::decode(**record);
    if (!frame && connection.challenge) {
        return fail(fmt::format(" cid={}: post-challenge frame decode failed: {}",
                                cid_text(connection.challenge->connection_id), base::debug(frame.error())));
    }
    if (!frame) return fail(": first frame decode failed: " + base::debug(frame.error()));

    if (!connection.challenge) {
        if (protocol::has_tag(frame->payload, kFederatedTag)) {
            enter_federated(connection, *frame);
            return Step::Done;
        }
        if (protocol::has_tag(frame->payload, kChallengeRequestTag))
            return answer_challenge_request(connection, *frame, now);
    }
    TRY(AcceptedAttach accepted, checks_.check_attach(*frame, connection.source, connection.challenge, now));
    if (!accepted.is_host() || !connection.challenge || !connection.challenge->for_host)
        return enter_leg(connection, accepted, now);
    connection.host = std::move(accepted);
    connection.deadline = now + kMaterialTimeout;
    return Step::Continue;
}

AttachLoop::Advance AttachLoop::answer_challenge_request(Attaching& connection, const Frame& frame,
                                                         Instant now) {
    TRY(connection.challenge, checks_.check_challenge_request(frame, connection.source, now));
    const std::uint64_t now_us = base::unix_time_us();
    const auto answered = answer(
        connection.stream,
        frame_now(frame.connection_id,
                  protocol::encode_tcp_attach_challenge_v1({connection.challenge->nonce, now_us}), now_us));
    if (!answered) {
        const auto& [step, reason] = answered.error();
        return fail(
            fmt::format(" cid={}: challenge {} failed: {}", cid_text(frame.connection_id), step, reason));
    }
    return Step::Continue;
}

AttachLoop::Advance AttachLoop::receive_material(Attaching& connection, Instant now) {
    const protocol::TcpAttach& attach = connection.host->attach;
    const auto refuse = [&](std::string_view reason) {
        return fail(fmt::format(" cid={}: admission material: {}", cid_text(attach.connection_id), reason));
    };
    if (!connection.push) {
        auto record = connection.reader.read_frame(connection.stream);
        if (!record) return fail(read_error(connection, record.error()));
        if (!*record) return Step::Wait;
        const auto frame = Frame::decode(**record);
        if (!frame) return refuse("push header decode: " + base::debug(frame.error()));
        auto push = protocol::decode_admission_material_push(frame->payload);
        if (!push && push.error() == protocol::RegistrationV5Error::NotV5)
            return refuse("announced material but sent payload_type=" + base::debug(frame->payload_type));
        if (!push) return refuse("push header malformed: " + base::debug(push.error()));
        if (frame->connection_id != attach.connection_id)
            return refuse("push identity does not match the attach it arrived on");
        connection.push = *std::move(push);
    }
    auto material = connection.reader.read_envelope(connection.stream);
    if (!material) return refuse(material.error());
    if (!*material) return Step::Wait;
    const auto taken =
        dependencies_.materials.receive({attach.connection_id, attach.host_id,
                                         connection.host->binding.host_key, connection.challenge->nonce},
                                        *connection.push, **std::move(material), now);
    if (!taken) return refuse(taken.error());
    const protocol::AdmissionMaterialAck ack{connection.push->material_digest, taken->cached};
    const auto answered = answer(
        connection.stream,
        frame_now(attach.connection_id, protocol::encode_admission_material_ack(ack), base::unix_time_us()));
    if (!answered) return refuse(fmt::format("ack {}: {}", answered.error().step, answered.error().reason));
    if (!taken->summary.empty()) {
        granted_log.line("tcp relay cid={} admission material {}\n", cid_text(attach.connection_id),
                         taken->summary);
    }
    return enter_leg(connection, *connection.host, now);
}

// Forwarding

TcpConnSlot AttachLoop::leg_slot(ConnectionPool& pool, const base::IpAddress& source, bool vouched_for) {
    if (TcpConnSlot slot = pool.acquire(source, vouched_for)) return slot;
    const auto crowding = pool.find_connection_to_evict(source);
    if (!crowding || !dependencies_.pending.drop_oldest(*crowding, &pool == &rendezvous_slots_))
        return nullptr;
    return pool.acquire(source, vouched_for);
}

AttachLoop::Advance AttachLoop::enter_leg(Attaching& connection, const AcceptedAttach& accepted,
                                          Instant now) {
    const std::uint64_t cid = accepted.attach.connection_id;
    AttachedLeg leg{std::move(connection.stream),          {}, connection.source, accepted.attach.nonce,
                    accepted.binding.authorization_serial, now};
    poller_.forget(leg.stream.fd());
    leg.vouched_for = accepted.is_host() ? accepted.binding.published() : accepted.controller.has_value();
    leg.in_rendezvous_stage = std::holds_alternative<RendezvousOnly>(*accepted.binding.regime);
    if (leg.in_rendezvous_stage) {
        leg.slots.push_back(leg_slot(rendezvous_slots_, leg.source, false));
        if (!leg.slots.back())
            return fail(fmt::format(" cid={}: rendezvous stage connection limit", cid_text(cid)));
    }
    leg.slots.push_back(leg_slot(leg_slots_, leg.source, leg.vouched_for));
    if (!leg.slots.back()) return fail(fmt::format(" cid={}: active connection limit", cid_text(cid)));

    auto pair = accepted.is_host()
                    ? dependencies_.pending.add_host(cid, {std::move(leg)})
                    : dependencies_.pending.add_client(cid, {std::move(leg), accepted.controller});
    if (pair) dependencies_.join(*std::move(pair));
    return Step::Done;
}

void AttachLoop::enter_federated(Attaching& connection, const Frame& frame) {
    if (!tunnel_enabled_) return refused_log.line("tcp relay fed-attach ignored: federation disabled\n");
    const auto attach = protocol::decode_zq_rv1_fed_attach(frame.payload);
    if (!attach) return refused_log.line("tcp relay fed-attach rejected: parse failed: {}\n", attach.error());
    const auto refuse = [&](std::string_view reason) {
        refused_log.line("tcp relay fed-attach cid={} from {} rejected: {}\n",
                         cid_text(attach->connection_id), connection.source.text(), reason);
    };
    const auto leg = dependencies_.federation.redeem(*attach);
    if (!leg) return refuse("no live awaiting stream (unknown/expired/reconnected)");
    TcpConnSlot slot = leg_slot(leg_slots_, connection.source, true);
    if (!slot) return refuse("active connection limit");
    poller_.forget(connection.stream.fd());
    leg->forward(std::move(connection.stream), [slot = std::move(slot)] {});
}

}  // namespace quillomar::pop

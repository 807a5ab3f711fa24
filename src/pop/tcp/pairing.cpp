#include "pop/tcp/pairing.h"

#include <poll.h>

#include <algorithm>

#include "pop/client_hello.h"
#include "pop/request_logs.h"
#include "protocol/frame.h"
#include "protocol/relay/relay_texts.h"

namespace quillomar::pop {
namespace {

using protocol::BridgeRefusal;
using protocol::Frame;
using protocol::PayloadType;

constexpr int kMaxAttempts = 8;
constexpr Duration kTotalTimeout = 20s;  // for all attempts together
constexpr Duration kAttemptTimeout = 2s;
constexpr Duration kAttemptInterval = 100ms;

LegStream stream_of(AttachedLeg& leg, Instant now) {
    return {std::make_shared<const base::TcpStream>(std::move(leg.stream)), now};
}

/// Returns true if the peer has closed the connection. This goes unnoticed while a connection waits, because
/// nothing reads from it.
bool has_hung_up(const base::TcpStream& stream) {
    pollfd entry{stream.fd(), POLLRDHUP, 0};
    return ::poll(&entry, 1, 0) > 0;
}

}  // namespace

bool ends_at_relay(ByteView frame, Side from, std::uint64_t connection_id) {
    const auto header = protocol::FrameHeader::decode(frame);
    if (!header) return false;
    const bool forged = from == Side::Client && header->is(PayloadType::HsCandidateFailed);
    if (!forged && !header->is(PayloadType::TcpAttachKeepalive)) return false;
    if (!Frame::decode(frame)) return false;
    if (forged) {
        refused_log.line("tcp relay cid={} dropped forged client-to-host HsCandidateFailed\n",
                         protocol::cid_text(connection_id));
    }
    return true;
}

Pairing::Pairing(PendingPair pair, std::uint64_t token, const BridgeContext& context, base::Poller& poller,
                 std::span<std::uint8_t> buffer, Instant now)
    : connection_id_(pair.connection_id),
      token_(token),
      context_(context),
      poller_(poller),
      buffer_(buffer),
      authorization_serial_(pair.host.authorization_serial),
      host_slots_(std::move(pair.host.slots)),
      host_(stream_of(pair.host, now)),
      registration_(std::make_unique<BridgeRegistry::BridgeRegistration>(context.bridges, connection_id_,
                                                                         host_.shared_socket())),
      untried_(std::move(pair.candidates)),
      started_(now),
      next_attempt_(now) {}

Pairing::~Pairing() {
    if (state_ == State::Accepted) return;
    forget_client();
    poller_.forget(host_.socket().fd());
}

Pairing::State Pairing::ready(Side side, const base::Poller::Ready& event, Instant now) {
    if (!attempt_) return state_;
    LegStream& leg = side == Side::Host ? host_ : attempt_->stream;
    if (event.output) leg.flush(now);
    if (event.input) copy(side, now);
    watch();
    return state_;
}

Pairing::State Pairing::check_timers(Instant now) {
    if (attempt_ && now - attempt_->started_at >= kAttemptTimeout) client_failed(now);
    if (!attempt_ && state_ == State::InProgress && now >= next_attempt_) begin_attempt(now);
    watch();
    return state_;
}

JoinedLegs Pairing::take_accepted() {
    std::vector<TcpConnSlot> slots = std::move(host_slots_);
    std::ranges::move(attempt_->candidate.slots, std::back_inserter(slots));
    const auto& controller = attempt_->candidate.controller;
    return {connection_id_,
            std::move(host_),
            std::move(attempt_->stream),
            controller ? std::optional(controller->key) : std::nullopt,
            std::move(slots),
            std::move(registration_)};
}

void Pairing::begin_attempt(Instant now) {
    const bool bounds_reached = attempts_ >= kMaxAttempts || now - started_ >= kTotalTimeout;
    if (untried_.empty() || bounds_reached) {
        if (untried_.empty()) {
            granted_log.line("tcp relay cid={} exhausted client candidates\n", cid());
        } else {
            granted_log.line("tcp relay cid={} candidate queue bounds exhausted attempts={} elapsed_ms={}\n",
                             cid(), attempts_, (now - started_) / 1ms);
        }
        ++context_.counters.candidate_exhausted;
        untried_.clear();
        state_ = State::Ended;
        return;
    }
    if (has_hung_up(host_.socket())) {  // the waiting controllers are connected with its next connection
        granted_log.line("tcp relay cid={} stream closed: tcp stream closed\n", cid());
        state_ = State::Ended;
        return;
    }
    ++attempts_;
    next_attempt_ = now + kAttemptInterval;
    LegStream stream = stream_of(untried_.front(), now);
    attempt_.emplace(Attempt{std::move(untried_.front()), std::move(stream), now});
    untried_.pop_front();
    if (const auto refusal = bridge_refusal()) {
        refused_log.line("tcp relay cid={} bridge refused: {}; closing both legs\n", cid(),
                         base::debug(*refusal));
        return host_failed();
    }
    copy(Side::Host, now);  // forwards the remaining data of the last attempt
}

/// Must be called after the registration: if a host leaves after this check, its connections are closed; if
/// it has left before, it has no binding.
std::optional<BridgeRefusal> Pairing::bridge_refusal() const {
    const auto binding = context_.bindings.find(connection_id_);
    if (!binding) return BridgeRefusal::NotAuthorized;
    if (binding->authorization_serial != authorization_serial_ ||
        binding->authorization_serial != attempt_->candidate.authorization_serial) {
        return BridgeRefusal::EpochChanged;
    }
    return std::nullopt;
}

void Pairing::copy(Side from, Instant now) {
    LegStream& source = from == Side::Host ? host_ : attempt_->stream;
    LegStream& target = from == Side::Host ? attempt_->stream : host_;
    if (!target.flushed()) return;
    const auto copied =
        copy_records(source, target, buffer_, now, [&](ByteView frame) { return judge(frame, from); });
    if (!copied) {
        granted_log.line("tcp relay cid={} stream closed: {}\n", cid(), copied.error());
        from == Side::Host ? host_failed() : client_failed(now);
    } else if (attempt_->verdict == State::Ended) {
        client_failed(now);
    } else if (attempt_->verdict == State::Accepted) {
        state_ = State::Accepted;
        granted_log.line("tcp relay cid={} client candidate accepted attempt={} source_ip={} nonce={}\n",
                         cid(), attempts_, attempt_->candidate.source.text(),
                         attempt_->candidate.attach_nonce);
    }
}

RecordAction Pairing::judge(ByteView frame, Side from) {
    if (ends_at_relay(frame, from, connection_id_)) return RecordAction::Drop;
    const auto header = protocol::FrameHeader::decode(frame);
    if (!header) return RecordAction::Pass;
    if (from == Side::Host) {
        if (header->is(PayloadType::HsCandidateFailed)) {
            attempt_->verdict = State::Ended;
            return RecordAction::PassAndStop;
        }
        if (attempt_->authenticated &&
            (header->is(PayloadType::HsHostAuth) || header->is(PayloadType::HsFinished))) {
            attempt_->verdict = State::Accepted;
            return RecordAction::PassAndStop;
        }
        return RecordAction::Pass;
    }
    if (header->is(PayloadType::HsClientAuth)) attempt_->authenticated = true;
    const auto& controller = attempt_->candidate.controller;
    if (header->is(PayloadType::HsClientHello) && !std::exchange(attempt_->hello_received, true) &&
        controller) {
        const auto hello = Frame::decode(frame);
        if (!hello || client_hello_nonce(hello->payload) != controller->candidate_nonce) {
            refused_log.line(
                "tcp relay cid={} token_invalid: authorized attach nonce did not match first ClientHello\n",
                cid());
            attempt_->verdict = State::Ended;
            return RecordAction::DropAndStop;
        }
    }
    return RecordAction::Pass;
}

void Pairing::client_failed(Instant now) {
    granted_log.line(
        "tcp relay cid={} client candidate failed attempt={} source_ip={} nonce={} remaining={}\n", cid(),
        attempts_, attempt_->candidate.source.text(), attempt_->candidate.attach_nonce, untried_.size());
    forget_client();
    next_attempt_ = std::max(next_attempt_, now);
}

void Pairing::host_failed() {
    granted_log.line(
        "tcp relay cid={} host closed during client candidate attempt={} source_ip={} nonce={}\n", cid(),
        attempts_, attempt_->candidate.source.text(), attempt_->candidate.attach_nonce);
    forget_client();
    state_ = State::Ended;
}

void Pairing::watch() {
    if (attempt_) {
        host_.watch(poller_, token_, attempt_->stream);
        attempt_->stream.watch(poller_, token_ + 1, host_);
    } else {
        poller_.forget(host_.socket().fd());
    }
}

void Pairing::forget_client() {
    if (!attempt_) return;
    const base::TcpStream& socket = attempt_->stream.socket();
    poller_.forget(socket.fd());
    (void)socket.try_read(buffer_);  // unread data would prevent the peer from receiving the last answer
    attempt_.reset();
}

std::string Pairing::cid() const { return protocol::cid_text(connection_id_); }

}  // namespace quillomar::pop

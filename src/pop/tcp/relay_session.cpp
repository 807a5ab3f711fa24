#include "pop/tcp/relay_session.h"

#include "pop/request_logs.h"
#include "protocol/relay/relay_texts.h"

namespace quillomar::pop {
namespace {

constexpr Duration kCloseTimeout = 5s;

}  // namespace

RelaySession::RelaySession(JoinedLegs legs, std::uint64_t token, const BridgeContext& context,
                           base::Poller& poller, std::span<std::uint8_t> buffer)
    : legs_(std::move(legs)),
      token_(token),
      poller_(poller),
      buffer_(buffer),
      accounting_(context, legs_.connection_id, legs_.controller, legs_.host.socket(),
                  legs_.client.socket()) {}

RelaySession::~RelaySession() {
    for (const LegStream* leg : {&legs_.host, &legs_.client}) poller_.forget(leg->socket().fd());
}

void RelaySession::ready(Side side, const base::Poller::Ready& event, Instant now) {
    if (closed_first_) return drain_and_close(side, event, now);
    if (event.output) leg(side).flush(now);
    if (event.input && leg(other_side(side)).flushed()) copy(side, now);
    if (!closed_first_) watch();
}

void RelaySession::check_timers(Instant now) {
    for (const Side side : {Side::Host, Side::Client}) {
        if (!leg(side).stalled(now)) continue;
        if (!closed_first_) close_leg(side, "the peer accepts no data", now);
        over_ = true;
    }
    if (notified_at_ && now - *notified_at_ >= kCloseTimeout) over_ = true;
}

void RelaySession::copy(Side from, Instant now) {
    const auto copied = copy_records(leg(from), leg(other_side(from)), buffer_, now, [&](ByteView frame) {
        if (ends_at_relay(frame, from, legs_.connection_id)) return RecordAction::Drop;
        accounting_.passed(from, frame.size());
        return RecordAction::Pass;
    });
    if (!copied) close_leg(from, copied.error(), now);
}

void RelaySession::close_leg(Side side, std::string_view reason, Instant now) {
    granted_log.line("tcp relay cid={} stream closed: {}\n", protocol::cid_text(legs_.connection_id), reason);
    closed_first_ = side;
    poller_.forget(leg(side).socket().fd());
    leg(side).socket().shut_down();
    drain_and_close(other_side(side), {}, now);
}

/// Reads and discards remaining data, because closing a connection with unread data would also discard data
/// that the peer hasn't received yet.
void RelaySession::drain_and_close(Side side, const base::Poller::Ready& event, Instant now) {
    if (side == closed_first_) return;
    LegStream& rest = leg(side);
    rest.flush(now);
    if (rest.flushed() && !notified_at_) {
        rest.socket().shut_down_writing();
        notified_at_ = now;
    }
    if (event.input) {
        const auto count = rest.socket().try_read(buffer_);
        over_ = count ? *count == 0 : count.error().kind() != base::IoErrorKind::WouldBlock;
    }
    poller_.watch(rest.socket().fd(), token_ + static_cast<std::uint64_t>(side), true, !rest.flushed());
}

void RelaySession::watch() {
    legs_.host.watch(poller_, token_, legs_.client);
    legs_.client.watch(poller_, token_ + 1, legs_.host);
}

}  // namespace quillomar::pop

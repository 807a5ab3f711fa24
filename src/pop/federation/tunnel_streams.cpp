/*
 * Runs many flow-controlled byte streams over one tunnel, without touching a socket or a clock.
 * Received bytes go into input_, next_event() decodes them frame by frame, and the handle()
 * overloads change the streams and queue events and replies. In the other direction, next_frame()
 * empties control_ first and then lets the streams in sendable_ take turns. Failures that concern
 * the whole tunnel are stored in end_, which the connection has to query. A closed stream stays in
 * streams_ until the peer has acknowledged or closed it too, because its unused credit still
 * counts as memory.
 */
#include "pop/federation/tunnel_streams.h"

#include <algorithm>

namespace quillomar::pop {
namespace {

using namespace protocol::tunnel;
using namespace tunnel_event;

constexpr std::size_t kMaxStreamsPerKey = 8;
constexpr std::size_t kMaxPending = 128;
// Adding 2 to this id still fits into 32 bits, so next_id_ exceeds the limit once and can't wrap
// around to ids that were used before.
constexpr std::uint32_t kLastStreamId = 4294967293;
constexpr std::size_t kMaxDataPerFrame = 16379;
/// Smaller credits are delayed as long as the peer still has at least as much credit.
constexpr std::size_t kWorthwhileCredit = 32768;

// Checked only in check_timers(), so a timeout takes effect at the first call after it has passed.
constexpr Duration kConfirmTimeout = 15s;
constexpr Duration kFinishTimeout = 30s;
constexpr Duration kAcknowledgeTimeout = 5s;
constexpr Duration kIdleTimeout = 30s;
// Must stay well below kIdleTimeout, so that a quiet but living peer has time to answer before the
// tunnel is ended.
constexpr Duration kPingAfter = 10s;

}  // namespace

// A stream can use what is left of its own reserve plus the free shared memory, up to the maximum
// per stream. If the shared part is used up, a stream that holds 10000 bytes still gets 16384 -
// 10000 = 6384. The std::min calls keep the unsigned subtractions from wrapping.
std::size_t StreamMemory::room(std::size_t held) const {
    const std::size_t own = kReservedPerStream - std::min(held, kReservedPerStream);
    const std::size_t shared = kShared - std::min(taken_, kShared);
    return std::min(kMaxPerStream - std::min(held, kMaxPerStream), own + shared);
}

// Only the part above the reserve is charged to the shared memory: going from 10000 to 20000 bytes
// adds 3616. Callers must pass the same `held_before` that they reported last, or taken_ drifts
// for the rest of the tunnel.
void StreamMemory::change(std::size_t held_before, std::size_t held_now) {
    taken_ = taken_ - beyond_reserved(held_before) + beyond_reserved(held_now);
}

// The dialling side uses odd ids and the other side even ones, so both can open streams at the
// same time without a clash.
TunnelStreams::TunnelStreams(TunnelRole role, Instant now)
    : next_id_(role == TunnelRole::Dialling ? 1 : 2), last_frame_(now), last_ping_(now) {}

std::optional<StreamRef> TunnelStreams::open(std::uint64_t key, Instant now) {
    // Running out of ids ends the tunnel, while reaching a limit below only refuses this stream.
    if (next_id_ > kLastStreamId) {
        end_ = TunnelEnd::Failure;
        return std::nullopt;
    }
    auto opened = add_stream(next_id_, key, true, now);
    if (!opened) return std::nullopt;
    next_id_ += 2;
    // OPEN has to be queued before the credit, because the peer ignores credit for a stream that
    // it doesn't know.
    control_.push_back(Open{opened->id, StreamKind::Pending, key, 0});
    grant_receive_credit(opened->id, streams_.at(opened->id));
    return opened;
}

void TunnelStreams::confirm(StreamRef ref) {
    TunnelStream* stream = find(ref);
    if (stream == nullptr || !stream->pending) return;
    stop_pending(*stream);
    // finish() and close() reuse the deadline for their own timeouts, which a late confirmation
    // must not cancel.
    if (!stream->finishing && !stream->closing) stream->deadline.reset();
}

bool TunnelStreams::is_open(StreamRef ref) const {
    const TunnelStream* stream = find(ref);
    return stream != nullptr && !stream->finishing && !stream->closing;
}

std::size_t TunnelStreams::room(StreamRef ref) const {
    return is_open(ref) ? outbound_.room(find(ref)->outbound_size) : 0;
}

void TunnelStreams::send(StreamRef ref, Bytes bytes) {
    TunnelStream* stream = find(ref);
    // The size isn't compared with room(), so the caller has to ask for it first.
    if (!is_open(ref) || bytes.empty()) return;
    const std::size_t held = stream->outbound_size;
    stream->outbound_size += bytes.size();
    outbound_.change(held, stream->outbound_size);
    stream->outbound.push_back(std::move(bytes));
    queue_if_sendable(ref.id, *stream);
}

void TunnelStreams::consumed(StreamRef ref, std::size_t bytes) {
    TunnelStream* stream = find(ref);
    if (stream == nullptr) return;
    // Unused credit counts as held memory, since the peer may fill it at any time.
    const std::size_t held = stream->buffered + stream->outstanding;
    stream->buffered -= std::min(stream->buffered, bytes);
    inbound_.change(held, stream->buffered + stream->outstanding);
    // The memory was released just before, so the new credit can include it.
    if (is_open(ref)) grant_receive_credit(ref.id, *stream);
}

void TunnelStreams::finish(StreamRef ref, CloseReason reason, Instant now) {
    TunnelStream* stream = find(ref);
    if (!is_open(ref)) return;
    // From here on is_open() is false: no more data is accepted, and a second finish() has no
    // effect. If data is left, next_frame() closes the stream after the last of it.
    stream->finishing = reason;
    stream->deadline = now + kFinishTimeout;
    if (stream->outbound.empty()) close(ref.id, *stream, reason, now);
}

void TunnelStreams::drop(StreamRef ref, CloseReason reason, Instant now) {
    TunnelStream* stream = find(ref);
    // Also works for a stream that is finishing, whose remaining data is then discarded. The
    // caller gets no StreamClosed event.
    if (stream != nullptr && !stream->closing) close(ref.id, *stream, reason, now);
}

bool TunnelStreams::is_crowded(std::uint64_t key) const {
    const auto of_key = streams_of_key_.find(key);
    return of_key != streams_of_key_.end() && of_key->second >= kMaxStreamsPerKey;
}

void TunnelStreams::send_message(Bytes message) { control_.push_back(Message{std::move(message)}); }

std::optional<TunnelEvent> TunnelStreams::next_event(Instant now) {
    // Stops decoding when too many replies are waiting, so a peer that sends but doesn't read
    // can't make control_ grow without bound. The undecoded bytes stay in input_.
    while (events_.empty() && !end_ && !is_busy()) {
        auto frame = input_.next();
        if (!frame) {
            end_ = frame.error();
            return std::nullopt;
        }
        if (!*frame) return std::nullopt;
        // Any complete frame proves that the peer is alive, even one for an unknown stream.
        last_frame_ = now;
        std::visit([&](auto& kind) { handle(kind, now); }, **frame);
    }
    // Events that were queued before the tunnel failed are still delivered.
    if (events_.empty()) return std::nullopt;
    std::optional<TunnelEvent> event(std::move(events_.front()));
    events_.pop_front();
    return event;
}

std::optional<TunnelStreams::Outgoing> TunnelStreams::next_frame(Instant now) {
    // Control frames overtake data. A CLOSE must therefore not be queued before the last DATA of
    // its stream has been taken.
    if (!control_.empty()) {
        auto frame = protocol::encode_tunnel_frame(control_.front());
        control_.pop_front();
        if (!frame) {
            end_ = TunnelEnd::OversizedFrame;
            return std::nullopt;
        }
        return Outgoing{*std::move(frame), std::nullopt};
    }
    while (!sendable_.empty()) {
        const std::uint32_t id = sendable_.front();
        sendable_.pop_front();
        auto found = streams_.find(id);
        // Ids aren't taken out of sendable_ when a stream is removed or closed, so outdated
        // entries are skipped here.
        if (found == streams_.end()) continue;
        TunnelStream& stream = found->second;
        stream.queued = false;
        if (stream.closing || stream.outbound.empty()) continue;

        auto frame = protocol::encode_tunnel_frame(Data{id, take_outbound(stream)});
        stream.last_activity = now;
        const StreamRef ref{id, stream.generation};
        if (stream.finishing && stream.outbound.empty()) close(id, stream, *stream.finishing, now);
        // The stream goes to the back of the queue after a single frame, so a large transfer can't
        // starve the others.
        queue_if_sendable(id, stream);
        return Outgoing{*std::move(frame), ref};
    }
    return std::nullopt;
}

void TunnelStreams::check_timers(Instant now) {
    // give_up() leaves the stream in the map, so it is fine to call it during the iteration.
    for (auto& [id, stream] : streams_) {
        const bool late = stream.deadline && now >= *stream.deadline;
        // Without an acknowledgement the stream can't be released, so the whole tunnel ends. Other
        // streams that are late are closed individually.
        if (stream.closing && late) end_ = TunnelEnd::Timeout;
        if (!stream.closing && (late || now - stream.last_activity >= kIdleTimeout))
            give_up(id, stream, CloseReason::Timeout, now);
    }
    if (input_.is_overdue(now)) end_ = TunnelEnd::UnfinishedFrame;
    if (now - last_frame_ >= kIdleTimeout) end_ = TunnelEnd::Timeout;
    // Counting from the last ping as well limits pings to one per interval while the peer is
    // silent.
    if (now - std::max(last_frame_, last_ping_) >= kPingAfter) {
        last_ping_ = now;
        control_.push_back(Ping{});
    }
}

// The generation keeps an old StreamRef from reaching a new stream with a reused id. Generations
// start at 1, so a default StreamRef finds nothing.
const TunnelStreams::TunnelStream* TunnelStreams::find(StreamRef ref) const {
    auto found = streams_.find(ref.id);
    return found != streams_.end() && found->second.generation == ref.generation ? &found->second : nullptr;
}

TunnelStreams::TunnelStream* TunnelStreams::find(StreamRef ref) {
    return const_cast<TunnelStream*>(std::as_const(*this).find(ref));
}

std::optional<StreamRef> TunnelStreams::add_stream(std::uint32_t id, std::uint64_t key, bool pending,
                                                   Instant now) {
    // The id must not be in use: emplace() would keep the old stream, but the counters would still
    // grow. Both callers ensure this.
    if (is_full() || (pending && pending_ >= kMaxPending) || is_crowded(key)) return std::nullopt;
    TunnelStream stream;
    stream.generation = ++last_generation_;
    stream.key = key;
    stream.last_activity = now;
    stream.pending = pending;
    if (pending) stream.deadline = now + kConfirmTimeout;
    streams_.emplace(id, std::move(stream));
    ++streams_of_key_[key];
    pending_ += pending;
    return StreamRef{id, last_generation_};
}

void TunnelStreams::stop_pending(TunnelStream& stream) {
    if (std::exchange(stream.pending, false)) --pending_;
}

/// Excludes the stream from the limits for pending streams and for its key.
void TunnelStreams::exclude_from_limits(TunnelStream& stream) {
    stop_pending(stream);
    if (stream.closing) return;  // was excluded when it was closed
    // Entries that drop to zero are erased, so the map holds only keys with streams that aren't
    // closed.
    if (auto of_key = streams_of_key_.find(stream.key); --of_key->second == 0) streams_of_key_.erase(of_key);
}

void TunnelStreams::remove(std::uint32_t id) {
    auto found = streams_.find(id);
    TunnelStream& stream = found->second;
    exclude_from_limits(stream);
    inbound_.change(stream.buffered + stream.outstanding, 0);
    outbound_.change(stream.outbound_size, 0);
    streams_.erase(found);
}

void TunnelStreams::close(std::uint32_t id, TunnelStream& stream, CloseReason reason, Instant now) {
    // Has to run before `closing` is set, as it would otherwise skip the count for the key.
    exclude_from_limits(stream);
    stream.closing = true;
    stream.deadline = now + kAcknowledgeTimeout;
    outbound_.change(std::exchange(stream.outbound_size, 0), 0);
    stream.outbound.clear();
    // Received data is released, but unused credit stays counted, because the peer may send that
    // much before it sees the CLOSE.
    inbound_.change(stream.buffered + stream.outstanding, stream.outstanding);
    stream.buffered = 0;
    control_.push_back(Close{id, static_cast<std::uint8_t>(reason)});
}

void TunnelStreams::give_up(std::uint32_t id, TunnelStream& stream, CloseReason reason, Instant now) {
    // If finish() was called, this relay already knows about the end.
    if (!stream.finishing) events_.push_back(StreamClosed{{id, stream.generation}, reason});
    close(id, stream, reason, now);
}

void TunnelStreams::grant_receive_credit(std::uint32_t id, TunnelStream& stream) {
    const std::size_t held = stream.buffered + stream.outstanding;
    // Grants all available room at once. With a window of 262144 and frames of 16379 bytes
    // consumed one by one, credits of 16379 and 32758 are held back, and the third frame triggers
    // one of 49137, if shared memory allows.
    const std::size_t credit = inbound_.room(held);
    if (credit == 0 || (credit < kWorthwhileCredit && stream.outstanding >= kWorthwhileCredit)) return;
    stream.outstanding += credit;
    inbound_.change(held, held + credit);
    control_.push_back(Credit{id, static_cast<std::uint32_t>(credit)});
}

void TunnelStreams::queue_if_sendable(std::uint32_t id, TunnelStream& stream) {
    // A stream without credit isn't listed; handle(Credit&) calls this again. `queued` prevents
    // double entries, which would give a stream extra turns.
    if (stream.queued || stream.closing || stream.outbound.empty() || stream.send_credit == 0) return;
    stream.queued = true;
    sendable_.push_back(id);
}

/// Returns as much of the oldest data as fits into a frame and into the peer's credit.
Bytes TunnelStreams::take_outbound(TunnelStream& stream) {
    // The caller must ensure that there is data and credit. Data from two send() calls isn't
    // merged; 40000 bytes from one call become frames of 16379, 16379 and 7242 bytes if the credit
    // suffices.
    Bytes& oldest = stream.outbound.front();
    const std::size_t count = std::min({oldest.size(), kMaxDataPerFrame, std::size_t(stream.send_credit)});
    Bytes taken;
    if (count == oldest.size()) {
        taken = std::move(oldest);
        stream.outbound.pop_front();
    } else {
        taken.assign(oldest.begin(), oldest.begin() + static_cast<std::ptrdiff_t>(count));
        oldest.erase(oldest.begin(), oldest.begin() + static_cast<std::ptrdiff_t>(count));
    }
    outbound_.change(stream.outbound_size, stream.outbound_size - count);
    stream.outbound_size -= count;
    stream.send_credit -= count;
    stream.bytes_sent += count;
    return taken;
}

void TunnelStreams::handle(Open& open, Instant now) {
    // The peer used an id of our own parity or one that is still in use, possibly by a closed
    // stream. Both sides would then disagree about the streams, so the tunnel ends.
    if (open.stream_id % 2 == next_id_ % 2 || streams_.contains(open.stream_id)) {
        end_ = TunnelEnd::Failure;
        return;
    }
    auto opened = add_stream(open.stream_id, open.key, open.kind == StreamKind::Pending, now);
    if (!opened) {
        // No stream is stored, so the peer's CLOSE_ACK will find nothing and be ignored.
        control_.push_back(Close{open.stream_id, static_cast<std::uint8_t>(CloseReason::Refused)});
        return;
    }
    grant_receive_credit(opened->id, streams_.at(opened->id));
    events_.push_back(PeerOpened{*opened});
}

void TunnelStreams::handle(Data& data, Instant now) {
    auto found = streams_.find(data.stream_id);
    if (found == streams_.end()) return;
    TunnelStream& stream = found->second;
    const std::size_t count = data.payload.size();
    if (count > stream.outstanding) {
        if (!stream.closing) give_up(data.stream_id, stream, CloseReason::Violation, now);
        return;
    }
    stream.outstanding -= count;
    // Counted even if the data is then discarded, because the CLOSE_ACK is compared with this
    // total.
    stream.received += count;
    if (stream.closing || stream.finishing) {  // the data is no longer needed
        inbound_.change(stream.buffered + stream.outstanding + count, stream.buffered + stream.outstanding);
        return;
    }
    // The bytes only move from `outstanding` to `buffered`. Their sum is the same, so inbound_
    // needs no change.
    stream.buffered += count;
    stream.last_activity = now;
    if (count > 0)
        events_.push_back(StreamData{{data.stream_id, stream.generation}, std::move(data.payload)});
}

void TunnelStreams::handle(Credit& credit, Instant now) {
    auto found = streams_.find(credit.stream_id);
    if (found == streams_.end()) return;
    found->second.send_credit += credit.bytes;
    found->second.last_activity = now;
    queue_if_sendable(credit.stream_id, found->second);
}

void TunnelStreams::handle(Close& close, Instant) {
    auto found = streams_.find(close.stream_id);
    if (found == streams_.end()) return;
    const TunnelStream& stream = found->second;
    // Tells the peer how many bytes to expect in total before it may forget the stream. If both
    // sides close at once, each removes its stream here and ignores the later CLOSE_ACK.
    control_.push_back(CloseAck{close.stream_id, stream.bytes_sent});
    if (!stream.closing && !stream.finishing) {
        events_.push_back(
            StreamClosed{{close.stream_id, stream.generation}, static_cast<CloseReason>(close.reason)});
    }
    remove(close.stream_id);
}

void TunnelStreams::handle(CloseAck& ack, Instant) {
    auto found = streams_.find(ack.stream_id);
    // A wrong count doesn't change the stream, and the timeout then ends the tunnel.
    if (found != streams_.end() && found->second.closing && found->second.received == ack.bytes_sent)
        remove(ack.stream_id);
}

void TunnelStreams::handle(Message& message, Instant) {
    events_.push_back(MessageReceived{std::move(message.payload)});
}

}  // namespace quillomar::pop

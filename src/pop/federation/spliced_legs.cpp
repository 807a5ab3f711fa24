/*
 * Moves bytes between tunnel streams and non-blocking sockets, with one map entry per stream,
 * keyed by its generation. Tunnel data is written at once if nothing is queued; the rest waits in
 * the leg's queue until the poller reports that the socket accepts output. Socket data is read
 * only as far as the stream has room. After each step that keeps the leg, the poller's interest is
 * computed anew, and a leg that has failed or finished is removed in one place.
 */
#include "pop/federation/spliced_legs.h"

#include <algorithm>

namespace quillomar::pop {
namespace {

constexpr Duration kWriteTimeout = 30s;

bool would_block(const base::IoError& error) { return error.kind() == base::IoErrorKind::WouldBlock; }

}  // namespace

// The pointer is null, but a shared_ptr with a deleter still runs it when the last copy is gone,
// which is what calls `when_over`.
SplicedLeg::SplicedLeg(base::TcpStream stream, std::function<void()> when_over)
    : socket(std::make_shared<const base::TcpStream>(std::move(stream))),
      life(nullptr, [when_over = std::move(when_over)](const void*) { when_over(); }) {}

SplicedLegs::~SplicedLegs() {
    for (auto& [token, leg] : legs_) {
        poller_.forget(leg.leg.socket->fd());
        leg.leg.socket->shut_down();
    }
}

void SplicedLegs::start(StreamRef stream, SplicedLeg leg, Instant now) {
    watch(legs_.insert_or_assign(stream.generation, Leg{stream, std::move(leg), {}, now}).first->second);
}

void SplicedLegs::deliver(StreamRef stream, ByteView bytes, Instant now) {
    auto found = legs_.find(stream.generation);
    if (found == legs_.end()) return;
    Leg& leg = found->second;
    // If older bytes are queued, the poller already waits for output, and writing now could not
    // overtake them.
    const bool waiting = !leg.outgoing.empty();
    leg.outgoing.append(bytes);
    if (waiting) return;
    // The queue was empty, perhaps for minutes. Without this, check_timers could count that idle
    // time as a stalled write.
    leg.last_progress = now;
    write_to(leg, now) ? watch(leg) : end(found, now);
}

void SplicedLegs::stream_closed(StreamRef stream, Instant now) {
    auto found = legs_.find(stream.generation);
    if (found == legs_.end()) return;
    found->second.stream_closed = true;
    found->second.outgoing.empty() ? end(found, now) : watch(found->second);
}

void SplicedLegs::stream_has_room(StreamRef stream) {
    if (auto found = legs_.find(stream.generation); found != legs_.end()) watch(found->second);
}

void SplicedLegs::ready(const base::Poller::Ready& event, Instant now) {
    auto found = legs_.find(event.token);
    if (found == legs_.end()) return;
    Leg& leg = found->second;
    // The order matters: a failed write skips the read, and the last condition ends a leg whose
    // stream has closed once its queue is drained.
    const bool resumes_session = (!event.output || write_to(leg, now)) && (!event.input || read_from(leg)) &&
                                 !(leg.stream_closed && leg.outgoing.empty());
    resumes_session ? watch(leg) : end(found, now);
}

void SplicedLegs::check_timers(Instant now) {
    for (auto leg = legs_.begin(); leg != legs_.end();) {
        // end() erases the entry and invalidates its iterator, so the successor is taken first.
        auto next = std::next(leg);
        if (!leg->second.outgoing.empty() && now - leg->second.last_progress >= kWriteTimeout) end(leg, now);
        leg = next;
    }
}

bool SplicedLegs::read_from(Leg& leg) {
    const std::size_t room = std::min(streams_.room(leg.stream), kReadAtOnce);
    // Reading into an empty span could return 0, which would look like the end of the connection.
    if (room == 0) return true;
    auto count = leg.leg.socket->try_read(std::span(buffer_).first(room));
    if (!count) return would_block(count.error());
    streams_.send(leg.stream, to_bytes(ByteView(buffer_).first(*count)));
    return *count > 0;
}

bool SplicedLegs::write_to(Leg& leg, Instant now) {
    while (!leg.outgoing.empty()) {
        auto count = leg.leg.socket->try_write(leg.outgoing.bytes());
        if (!count) return would_block(count.error());
        leg.outgoing.drop(*count);
        leg.last_progress = now;
        streams_.consumed(leg.stream, *count);
    }
    return true;
}

void SplicedLegs::watch(const Leg& leg) {
    // With no room, input isn't watched, and stream_has_room() must call this again to resume
    // reading.
    poller_.watch(leg.leg.socket->fd(), leg.stream.generation, streams_.room(leg.stream) > 0,
                  !leg.outgoing.empty());
}

void SplicedLegs::end(Legs::iterator leg, Instant now) {
    poller_.forget(leg->second.leg.socket->fd());
    leg->second.leg.socket->shut_down();
    streams_.finish(leg->second.stream, CloseReason::Ended, now);
    legs_.erase(leg);
}

}  // namespace quillomar::pop

/*
 * The tests connect two TunnelStreams objects in memory and pass the encoded frames between them,
 * with a clock that moves only when a test says so. Most of them open a stream on the dialling
 * side and let exchange() deliver frames until both ends are quiet. Others hand single frames to
 * one end with End::receive(), to play a peer that breaks the rules or stays silent. Events pile
 * up in End::events until take_events() fetches them.
 */
#include "pop/federation/tunnel_streams.h"

#include <gmock/gmock.h>

namespace quillomar::pop {
namespace {

using namespace protocol::tunnel;
using namespace tunnel_event;
using ::testing::ElementsAre;
using ::testing::IsEmpty;

/// One end of a tunnel, and the frames that it has sent so far.
struct End {
    explicit End(TunnelRole role) : streams(role, Instant()) {}

    TunnelStreams streams;
    std::vector<TunnelEvent> events;

    std::vector<TunnelEvent> take_events() { return std::exchange(events, {}); }
    // Bypasses the other end, so a test can inject frames that a real TunnelStreams wouldn't send.
    void receive(const protocol::TunnelFrame& frame, Instant now = {}) {
        streams.receive(protocol::encode_tunnel_frame(frame).value(), now);
        collect(now);
    }
    void collect(Instant now) {
        while (auto event = streams.next_event(now)) events.push_back(*std::move(event));
    }
    // Takes the frames out of the queue without delivering them. Each starts with a length of 4
    // bytes, which the decoder doesn't expect.
    std::vector<protocol::TunnelFrame> sent(Instant now = {}) {
        std::vector<protocol::TunnelFrame> frames;
        while (auto out = streams.next_frame(now))
            frames.push_back(protocol::decode_tunnel_body(ByteView(out->frame).subspan(4)).value());
        return frames;
    }
};

class TunnelStreamsTest : public ::testing::Test {
 protected:
    /// Delivers all pending frames in both directions.
    void exchange() {
        // Delivered frames cause replies such as CREDIT or CLOSE_ACK, so this repeats until a
        // whole pass over both directions finds nothing to send.
        bool said = true;
        while (std::exchange(said, false)) {
            for (auto [from, to] : {std::pair(&dialling, &accepting), std::pair(&accepting, &dialling)}) {
                while (auto out = from->streams.next_frame(now)) {
                    to->streams.receive(out->frame, now);
                    to->collect(now);
                    said = true;
                }
            }
        }
    }
    // Both ends check their timers before any frame is delivered, so a ping sent in this step
    // can't prevent a timeout in the same step.
    void pass_time(Duration time) {
        now += time;
        for (End* end : {&dialling, &accepting}) {
            end->streams.check_timers(now);
            end->collect(now);
        }
        exchange();
    }
    StreamRef open(std::uint64_t key = 7) {
        const StreamRef stream = dialling.streams.open(key, now).value();
        exchange();
        return stream;
    }

    // Starts at the same instant as both ends, which are constructed with Instant().
    Instant now;
    End dialling{TunnelRole::Dialling};
    End accepting{TunnelRole::Accepting};
};

TEST_F(TunnelStreamsTest, CarriesBytesBothWaysAndClosesAfterTheLastByte) {
    const StreamRef out = open();
    ASSERT_EQ(accepting.events.size(), 1u);
    const StreamRef in = std::get<PeerOpened>(accepting.take_events().front()).stream;
    EXPECT_EQ(out.id % 2, 1u);

    dialling.streams.send(out, {1, 2});
    dialling.streams.send(out, {3});
    accepting.streams.send(in, {4});
    // Called while both chunks are still waiting, so they have to arrive before the close. They
    // stay separate events because each send() starts a new frame.
    dialling.streams.finish(out, CloseReason::Ended, now);
    EXPECT_FALSE(dialling.streams.is_open(out));
    exchange();
    EXPECT_THAT(accepting.take_events(), ElementsAre(TunnelEvent(StreamData{in, {1, 2}}), StreamData{in, {3}},
                                                     StreamClosed{in, CloseReason::Ended}));
    EXPECT_FALSE(accepting.streams.is_open(in));
    // If the byte counts of the two ends didn't match, the stream would still be waiting and the
    // tunnel would end here.
    pass_time(6s);  // longer than the timeout for a missing CLOSE_ACK
    EXPECT_FALSE(dialling.streams.end());
}

TEST_F(TunnelStreamsTest, StreamSendsOnlyAsMuchAsItsPeerReads) {
    const StreamRef out = open();
    const StreamRef in = std::get<PeerOpened>(accepting.take_events().front()).stream;
    std::size_t sent = 0;
    while (const std::size_t room = dialling.streams.room(out)) {
        dialling.streams.send(out, Bytes(std::min<std::size_t>(room, 16379)));
        sent += std::min<std::size_t>(room, 16379);
        exchange();
    }
    // The receiver consumes nothing, so its window of 262144 bytes fills first. After that the
    // same amount piles up at the sender, which makes 524288.
    EXPECT_EQ(sent, 2 * StreamMemory::kMaxPerStream);  // one window at each end

    std::size_t received = 0;
    while (received < sent) {
        const auto events = accepting.take_events();
        // Without progress in a round, the loop would run forever.
        ASSERT_FALSE(events.empty());
        for (const auto& event : events) {
            const std::size_t count = std::get<StreamData>(event).bytes.size();
            received += count;
            // Consuming returns credit, which lets the sender empty its own buffer in the
            // following exchanges.
            accepting.streams.consumed(in, count);
        }
        exchange();
    }
    EXPECT_EQ(dialling.streams.room(out), StreamMemory::kMaxPerStream);
}

TEST_F(TunnelStreamsTest, StalledStreamsDontBlockOthers) {
    std::vector<StreamRef> streams;
    // 64 keys with 8 streams each reach the limit of 512 streams without exceeding the limit per
    // key.
    for (std::uint64_t key = 0; key < StreamMemory::kMaxStreams / 8; ++key) {
        for (int i = 0; i < 8; ++i) {
            streams.push_back(open(key));
            // Both ends must confirm, as otherwise the limit of 128 pending streams would be hit
            // first.
            dialling.streams.confirm(streams.back());
            accepting.streams.confirm(std::get<PeerOpened>(accepting.take_events().front()).stream);
            while (const std::size_t room = dialling.streams.room(streams.back()))
                dialling.streams.send(streams.back(), Bytes(room));
            exchange();
            // At the receiver, 101 streams get the full window, the next one 98304 bytes, and the
            // later ones just their reserved 16384. Data must still arrive on each.
            EXPECT_FALSE(accepting.take_events().empty());  // the data isn't consumed
        }
    }
    // Key 99 is unused, so only the total number of streams can cause the refusal.
    EXPECT_FALSE(dialling.streams.open(99, now));
}

TEST_F(TunnelStreamsTest, LimitsStreamsPerKeyAndUnconfirmedOnes) {
    for (int i = 0; i < 8; ++i) open(1);
    EXPECT_FALSE(dialling.streams.open(1, now));
    std::optional<StreamRef> last;
    // These 120 streams have different keys and bring the pending ones to 128, together with the 8
    // above.
    for (std::uint64_t i = 8; i < 128; ++i) last = open(i);
    EXPECT_FALSE(dialling.streams.open(1000, now));
    dialling.streams.confirm(*last);
    EXPECT_TRUE(dialling.streams.open(1000, now));

    // Streams of the other side are counted separately.
    accepting.receive(Open{1001, StreamKind::Pending, 1, 0});
    // The odd id is valid for the dialling side and unused, so the refusal comes from the limits.
    // 3 is CloseReason::Refused.
    EXPECT_THAT(accepting.sent(), ElementsAre(protocol::TunnelFrame(Close{1001, 3})));
}

TEST_F(TunnelStreamsTest, ClosesUnconfirmedOrSilentStreams) {
    const StreamRef forgotten = open();
    const StreamRef confirmed = open();
    dialling.streams.confirm(confirmed);
    // The accepting end confirms both streams, so only the dialling end can time out the forgotten
    // one.
    for (const auto& event : accepting.take_events())
        accepting.streams.confirm(std::get<PeerOpened>(event).stream);
    pass_time(14s);
    EXPECT_THAT(dialling.take_events(), IsEmpty());
    // Exactly 15 seconds after opening, which already counts as late.
    pass_time(1s);
    EXPECT_THAT(dialling.take_events(),
                ElementsAre(TunnelEvent(StreamClosed{forgotten, CloseReason::Timeout})));
    // Now 30 seconds have passed without data or credit. Pings keep the tunnel alive, but not a
    // stream.
    pass_time(15s);
    EXPECT_FALSE(dialling.streams.is_open(confirmed));
    EXPECT_FALSE(dialling.streams.end());  // both ends have sent pings
}

TEST_F(TunnelStreamsTest, SilentPeerEndsTheTunnel) {
    dialling.streams.check_timers(now + 10s);
    EXPECT_THAT(dialling.sent(), ElementsAre(protocol::TunnelFrame(Ping{})));
    dialling.streams.check_timers(now + 29s);
    EXPECT_FALSE(dialling.streams.end());
    dialling.streams.check_timers(now + 30s);
    EXPECT_EQ(dialling.streams.end(), TunnelEnd::Timeout);
}

TEST_F(TunnelStreamsTest, UnacknowledgedCloseEndsTheTunnel) {
    const StreamRef stream = open();
    dialling.streams.finish(stream, CloseReason::Ended, now);
    // Discards the CLOSE, so that the accepting end can't acknowledge it.
    dialling.sent();
    // No data was received, so the count should be 0. The acknowledgement is ignored and the
    // deadline of 5 seconds keeps running.
    dialling.receive(CloseAck{stream.id, 5}, now);  // these bytes never arrived
    dialling.streams.check_timers(now + 5s);
    EXPECT_EQ(dialling.streams.end(), TunnelEnd::Timeout);
}

TEST_F(TunnelStreamsTest, ExceedingTheCreditClosesTheStream) {
    open();
    const StreamRef in = std::get<PeerOpened>(accepting.take_events().front()).stream;
    // Uses up the initial credit exactly, with 16 full frames and one of 80 bytes. Nothing is
    // consumed, so no new credit is granted.
    for (std::size_t left = StreamMemory::kMaxPerStream; left > 0;) {
        const std::size_t count = std::min<std::size_t>(left, 16379);
        accepting.receive(Data{in.id, Bytes(count)});
        left -= count;
    }
    accepting.take_events();
    accepting.receive(Data{in.id, {1}});
    EXPECT_THAT(accepting.take_events(), ElementsAre(TunnelEvent(StreamClosed{in, CloseReason::Violation})));
    // Only the stream is punished, and the tunnel goes on.
    EXPECT_FALSE(accepting.streams.end());
}

TEST_F(TunnelStreamsTest, StopsAnsweringPingsUntilTheSenderReads) {
    // Only 256 pings are answered, and the other 744 wait undecoded in the input buffer.
    for (int i = 0; i < 1000; ++i) accepting.receive(Ping{});
    EXPECT_TRUE(accepting.streams.is_busy());
    EXPECT_EQ(accepting.sent().size(), 256u);
    // Sending the replies has made room, so the next 256 pings are decoded without receiving
    // anything new.
    accepting.collect(now);
    EXPECT_EQ(accepting.sent().size(), 256u);
}

TEST_F(TunnelStreamsTest, InvalidFramesEndTheTunnel) {
    // Splits the bytes inside the length field, so the frame is incomplete during the pause.
    const auto end_after = [](const Bytes& bytes, Duration pause = {}) {
        End end(TunnelRole::Accepting);
        end.streams.receive(ByteView(bytes).first(3), Instant());
        end.collect(Instant());
        end.streams.receive(ByteView(bytes).subspan(3), Instant() + pause);
        end.collect(Instant() + pause);
        return end.streams.end();
    };
    const auto bytes = [](const protocol::TunnelFrame& frame) {
        return protocol::encode_tunnel_frame(frame).value();
    };
    // The length 0x4001 is 16385, and it is rejected before any of the body has arrived.
    EXPECT_EQ(end_after({0, 0, 0x40, 1}), TunnelEnd::OversizedFrame);
    EXPECT_EQ(end_after({0, 0, 0, 0}), TunnelEnd::Failure);
    EXPECT_EQ(end_after({0, 0, 0, 1, 9}), TunnelEnd::Failure);
    // an id that belongs to this side
    EXPECT_EQ(end_after(bytes(Open{2, StreamKind::Pending, 1, 0})), TunnelEnd::Failure);
    // A frame may take exactly 5 seconds to arrive, but not a millisecond longer.
    EXPECT_EQ(end_after(bytes(Ping{}), 5s), std::nullopt);
    EXPECT_EQ(end_after(bytes(Ping{}), 5001ms), TunnelEnd::SlowFrame);

    // Here the rest never comes, so it is check_timers() that has to notice the delay, and it
    // reports a different reason.
    End end(TunnelRole::Accepting);
    end.streams.receive(Bytes{0, 0}, Instant());
    end.streams.check_timers(Instant() + 5s);
    EXPECT_EQ(end.streams.end(), std::nullopt);
    end.streams.check_timers(Instant() + 5001ms);
    EXPECT_EQ(end.streams.end(), TunnelEnd::UnfinishedFrame);
}

}  // namespace
}  // namespace quillomar::pop

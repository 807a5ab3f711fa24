#include "protocol/files/file_flow_window.h"

#include <gtest/gtest.h>

namespace quillomar::protocol {
namespace {

using AckResult = FileSendWindow::AckResult;

constexpr Instant kStart = Instant(1h);
constexpr std::uint64_t kSize = 1024 * 1024;

/// A sender that always has data, with full blocks.
struct Sender {
    explicit Sender(FileSendWindow::Setup setup = {.file_size = kSize, .large_window = true})
        : window(setup) {}

    Outcome<FileFlowError> send(Instant now) {
        FileBlock block{{}, window.next_index(), window.next_offset(), kSize, Bytes(1024)};
        return window.record_sent(block, now);
    }
    void send(int count, Instant now) {
        for (int i = 0; i < count; ++i) ASSERT_TRUE(send(now));
    }
    /// The receiver has the first `blocks` blocks.
    AckResult ack(std::uint64_t blocks, Instant now) {
        return window.on_ack({blocks - 1, 1024 * blocks}, now);
    }
    std::vector<std::uint64_t> resent(Instant now) {
        std::vector<std::uint64_t> indexes;
        while (const FileBlock* block = window.next_retransmission(now))
            indexes.push_back(block->block_index);
        return indexes;
    }

    FileSendWindow window;
};

TEST(FileSendWindow, ClosesWhenFullAndOpensWithAnAcknowledgement) {
    Sender sender({.file_size = kSize});
    sender.send(16, kStart);
    EXPECT_FALSE(sender.window.is_open());
    EXPECT_EQ(message(sender.send(kStart).error()), "file send window closed");
    EXPECT_EQ(sender.ack(1, kStart + 10ms), AckResult::Advanced);
    EXPECT_TRUE(sender.send(kStart + 10ms));

    Sender other;
    FileBlock third{{}, 3, 3072, kSize, Bytes(1024)};
    EXPECT_EQ(message(other.window.record_sent(third, kStart).error()),
              "file sender recorded block (3, 3072), expected (0, 0)");
}

TEST(FileSendWindow, ThreeDuplicatesResendTheMissingBlockOnce) {
    Sender sender;
    sender.send(10, kStart);
    sender.ack(2, kStart + 10ms);
    EXPECT_EQ(sender.ack(2, kStart + 11ms), AckResult::Duplicate);
    sender.ack(2, kStart + 12ms);
    EXPECT_TRUE(sender.resent(kStart + 12ms).empty());
    sender.ack(2, kStart + 13ms);
    EXPECT_FALSE(sender.window.is_open());
    EXPECT_EQ(sender.resent(kStart + 13ms), std::vector<std::uint64_t>{2});
    sender.ack(2, kStart + 14ms);
    EXPECT_TRUE(sender.resent(kStart + 14ms).empty());

    // Until everything that was out when the loss showed has arrived, each step names the next missing block.
    sender.ack(5, kStart + 20ms);
    EXPECT_EQ(sender.resent(kStart + 20ms), std::vector<std::uint64_t>{5});
    sender.ack(10, kStart + 30ms);
    EXPECT_TRUE(sender.resent(kStart + 30ms).empty());
    EXPECT_EQ(sender.window.statistics().fast_retransmits, 2U);
}

TEST(FileSendWindow, AdaptsItsTimeoutToTheRoundTrip) {
    Sender slow;
    slow.send(3, kStart);
    slow.ack(1, kStart + 100ms);
    EXPECT_EQ(slow.window.retransmission_timeout(), 300ms);
    slow.ack(2, kStart + 180ms);  // variation (3 * 50 + 80) / 4 = 57.5 ms, mean (7 * 100 + 180) / 8 = 110 ms
    EXPECT_EQ(slow.window.retransmission_timeout(), 340ms);

    Sender fast;
    fast.send(3, kStart);
    fast.ack(1, kStart + 1ms);
    EXPECT_EQ(fast.window.retransmission_timeout(), 200ms);
    EXPECT_TRUE(fast.window.tick(kStart + 199ms));
    EXPECT_TRUE(fast.resent(kStart + 199ms).empty());
    EXPECT_TRUE(fast.window.tick(kStart + 200ms));
    EXPECT_EQ(fast.resent(kStart + 200ms), (std::vector<std::uint64_t>{1, 2}));
    EXPECT_EQ(fast.window.retransmission_timeout(), 400ms);
    // This can answer either copy, so it is no measurement.
    fast.ack(2, kStart + 3s);
    EXPECT_EQ(fast.window.retransmission_timeout(), 400ms);
}

TEST(FileSendWindow, FewBlocksAreSentTwiceIfTheRoundTripIsLong) {
    constexpr Duration kRoundTrip = 1500ms;
    Sender sender;
    std::deque<std::pair<Instant, std::uint64_t>> acks;  // time of arrival, and number of blocks
    std::uint64_t received = 0;
    const auto deliver = [&](std::uint64_t index, Instant now) {
        received = std::max(received, index + 1);
        acks.emplace_back(now + kRoundTrip, received);
    };
    for (Instant now = kStart; now < kStart + 60s; now += 10ms) {
        for (; !acks.empty() && acks.front().first <= now; acks.pop_front())
            sender.ack(acks.front().second, now);
        ASSERT_TRUE(sender.window.tick(now));
        for (const std::uint64_t index : sender.resent(now)) deliver(index, now);
        if (sender.window.is_open() && sender.window.in_flight() < 4) {
            deliver(sender.window.next_index(), now);
            sender.send(1, now);
        }
    }
    EXPECT_GT(sender.window.statistics().sent, 140U);
    EXPECT_LT(sender.window.statistics().resent, 20U);
}

TEST(FileSendWindow, IgnoresImpossibleAcknowledgements) {
    Sender sender;
    sender.send(4, kStart);
    sender.ack(2, kStart);
    EXPECT_EQ(sender.ack(1, kStart), AckResult::Stale);
    EXPECT_EQ(sender.ack(5, kStart), AckResult::BeyondSent);
    EXPECT_EQ(sender.window.on_ack({2, 3000}, kStart), AckResult::NoSuchBlock);
    EXPECT_EQ(sender.window.on_ack({~std::uint64_t{0}, 2048}, kStart), AckResult::NoSuchBlock);
    EXPECT_EQ(sender.window.statistics().ignored_acks, 4U);
    EXPECT_EQ(sender.ack(4, kStart), AckResult::Advanced);
}

TEST(FileSendWindow, TimesOutEvenWhileRetransmissionsAreQueued) {
    Sender sender;
    sender.send(8, kStart);
    EXPECT_TRUE(sender.window.tick(kStart + 500ms));
    EXPECT_EQ(sender.window.next_retransmission(kStart + 500ms)->block_index, 0u);
    EXPECT_TRUE(sender.window.tick(kStart + 1499ms));
    EXPECT_EQ(sender.window.statistics().timeouts, 1u);
    EXPECT_TRUE(sender.window.tick(kStart + 1500ms));
    EXPECT_EQ(sender.window.next_retransmission(kStart + 1500ms)->block_index, 0u)
        << "the repeated block was lost, too";

    // The next block went out long ago, but its turn to go out again has only come now.
    sender.ack(1, kStart + 1600ms);
    EXPECT_TRUE(sender.window.tick(kStart + 1600ms));
    EXPECT_EQ(sender.resent(kStart + 1600ms), (std::vector<std::uint64_t>{1, 2, 3, 4, 5, 6, 7}));
    EXPECT_EQ(sender.window.statistics().timeouts, 2u);
}

TEST(FileSendWindow, GivesUpAfterThirtySecondsWithoutAReply) {
    Sender silent;
    silent.send(1, kStart);
    Instant now = kStart;
    Outcome<FileFlowError> outcome;
    for (; outcome; now += 10ms) {
        outcome = silent.window.tick(now);
        silent.resent(now);
    }
    EXPECT_EQ(message(outcome.error()),
              "file transfer stalled: no acknowledged progress for 30000 ms after 9 retransmission timeouts "
              "(acknowledged 0 bytes)");

    Sender stuck;
    stuck.send(1, kStart);
    for (now = kStart; now < kStart + 60s; now += 1s) {
        ASSERT_TRUE(stuck.window.tick(now)) << "the receiver still answers";
        EXPECT_EQ(stuck.ack(0, now), AckResult::Duplicate);
    }

    Sender waiting;
    waiting.send(1, kStart);
    waiting.ack(1, kStart + 10ms);
    EXPECT_TRUE(waiting.window.tick(kStart + 1h)) << "other transfers use the bandwidth";
    waiting.send(1, kStart + 1h);
    EXPECT_TRUE(waiting.window.tick(kStart + 1h));
}

TEST(FileSendWindow, NothingIsResentOverAReliableTransport) {
    Sender sender({.file_size = kSize, .large_window = true, .reliable_transport = true});
    sender.send(4, kStart);
    EXPECT_TRUE(sender.window.tick(kStart + 29s));
    EXPECT_TRUE(sender.resent(kStart + 29s).empty());
}

TEST(FileSendWindow, ResumedTransferStartsAtItsOffset) {
    Sender sender({.file_size = kSize, .start_offset = kSize - 1024, .large_window = true});
    sender.send(1, kStart);
    EXPECT_TRUE(sender.window.all_sent());
    EXPECT_FALSE(sender.window.all_acked());
    EXPECT_EQ(sender.window.on_ack({0, kSize}, kStart), AckResult::Advanced);
    EXPECT_TRUE(sender.window.all_acked());
}

}  // namespace
}  // namespace quillomar::protocol

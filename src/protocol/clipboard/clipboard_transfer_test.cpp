#include "protocol/clipboard/clipboard_transfer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace quillomar::protocol {
namespace {

using ::testing::ElementsAre;
using Event = ReceiptEvent;
using Status = ClipboardAckStatus;

constexpr Instant kStart = Instant(1h);

std::vector<ClipboardChunk> decoded(const std::vector<Bytes>& messages) {
    std::vector<ClipboardChunk> chunks;
    chunks.reserve(messages.size());
    for (const Bytes& message : messages) chunks.push_back(ClipboardChunk::decode(message).value());
    return chunks;
}

std::vector<int> indexes(const std::vector<Bytes>& messages) {
    std::vector<int> result;
    for (const ClipboardChunk& chunk : decoded(messages)) result.push_back(chunk.chunk_index);
    return result;
}

std::vector<ClipboardChunk> chunks_of(std::uint32_t transfer_id, const std::string& text) {
    auto sender = ClipboardChunkSender::create(transfer_id, text, kStart).value();
    std::vector<ClipboardChunk> all;
    for (Instant now = kStart; all.size() < sender.chunk_count(); now += 20ms) {
        for (ClipboardChunk& chunk : decoded(sender.poll(now))) all.push_back(std::move(chunk));
    }
    return all;
}

std::optional<Status> status_of(const std::optional<ClipboardChunkAck>& ack) {
    return ack ? std::optional(ack->status) : std::nullopt;
}

TEST(ClipboardChunkSender, SendsBatchesAndRequestsAReplyAfterEachRound) {
    auto sender = ClipboardChunkSender::create(1, std::string(40 * 1200, 'x'), kStart).value();
    EXPECT_EQ(indexes(sender.poll(kStart)).back(), 15);
    EXPECT_TRUE(sender.poll(kStart + 19ms).empty());
    EXPECT_EQ(indexes(sender.poll(kStart + 20ms)).front(), 16);
    auto last = decoded(sender.poll(kStart + 40ms));
    ASSERT_EQ(last.size(), 8U);
    EXPECT_EQ(last[6].chunk_flags, 0);
    EXPECT_EQ(last[7].chunk_flags, ClipboardChunk::kWantsAck);
    EXPECT_TRUE(sender.poll(kStart + 639ms).empty());
    EXPECT_EQ(sender.poll(kStart + 640ms).size(), 8U) << "the end of the first round was lost";
}

TEST(ClipboardChunkSender, ResendsMissingChunks) {
    auto sender = ClipboardChunkSender::create(1, std::string(10 * 1200, 'x'), kStart).value();
    sender.poll(kStart);
    std::vector<bool> received(10, true);
    received[7] = false;
    sender.on_ack(ClipboardChunkAck::partial(2, received), kStart + 25ms);  // for another transfer
    EXPECT_TRUE(sender.poll(kStart + 25ms).empty());
    sender.on_ack(ClipboardChunkAck::partial(1, received), kStart + 30ms);
    EXPECT_THAT(indexes(sender.poll(kStart + 60ms)), ElementsAre(7));

    // All chunks have arrived, but the final answer got lost. The last chunk requests it again.
    sender.on_ack(ClipboardChunkAck::partial(1, std::vector<bool>(10, true)), kStart + 90ms);
    EXPECT_THAT(indexes(sender.poll(kStart + 120ms)), ElementsAre(9));
    sender.on_ack({.transfer_id = 1, .status = Status::Complete}, kStart + 130ms);
    EXPECT_EQ(sender.outcome(), ChunkSendOutcome::Delivered);
    EXPECT_TRUE(sender.poll(kStart + 5s).empty());
}

TEST(ClipboardChunkSender, DeliversALongTextOverASlowNetwork) {
    constexpr std::size_t kQueue = 15;  // packets that the router buffers; it drops all others
    struct Case {
        std::int64_t kbps;
        Duration limit;
    };
    for (const auto& [kbps, limit] : {Case{128, 25s}, Case{300, 12s}, Case{2000, 4s}, Case{5000, 2500ms}}) {
        SCOPED_TRACE(kbps);
        const Duration per_packet = 1ms * 10'000 / kbps;
        auto sender = ClipboardChunkSender::create(1, std::string(kMaxClipboardTextLen, 'x'), kStart).value();
        ClipboardChunkReceiver receiver;
        std::deque<ClipboardChunk> queue;
        Instant now = kStart, next_arrival = kStart;
        std::size_t sent = 0;
        for (; !sender.outcome(); now += 1ms) {
            for (ClipboardChunk& chunk : decoded(sender.poll(now))) {
                ++sent;
                if (queue.size() < kQueue) queue.push_back(std::move(chunk));
            }
            if (queue.empty() || now < next_arrival) continue;
            next_arrival = now + per_packet;
            ChunkReceipt receipt = receiver.on_chunk(queue.front(), now);
            queue.pop_front();
            if (receipt.text) receipt.ack = receiver.finish(1, true, now);
            if (receipt.ack) sender.on_ack(*receipt.ack, now);
        }
        EXPECT_EQ(sender.outcome(), ChunkSendOutcome::Delivered);
        EXPECT_LT(now - kStart, limit);
        EXPECT_LT(sent, 3 * sender.chunk_count()) << "other data has to wait for repeated chunks";
    }
}

TEST(ClipboardChunkSender, GivesUpAfterTwelveRoundsOrThirtySeconds) {
    auto silent = ClipboardChunkSender::create(1, "text", kStart).value();
    int rounds = 0;
    for (Instant now = kStart; !silent.outcome(); now += 20ms)
        rounds += static_cast<int>(silent.poll(now).size());
    EXPECT_EQ(rounds, 12);
    EXPECT_EQ(silent.outcome(), ChunkSendOutcome::TimedOut);

    auto late = ClipboardChunkSender::create(1, "text", kStart).value();
    EXPECT_TRUE(late.poll(kStart + 30s).empty());
    EXPECT_EQ(late.outcome(), ChunkSendOutcome::TimedOut);

    EXPECT_FALSE(ClipboardChunkSender::create(1, "", kStart));
    EXPECT_EQ(ClipboardChunkSender::create(1, std::string(262144, 'x'), kStart)->chunk_count(), 219U);
    EXPECT_FALSE(ClipboardChunkSender::create(1, std::string(262145, 'x'), kStart));
}

TEST(ClipboardChunkReceiver, RepliesOnceTheClipboardHasTheText) {
    std::string text;
    for (int i = 0; text.size() < 5000; ++i) text += std::to_string(i) + " é ";
    auto chunks = chunks_of(9, text);
    std::swap(chunks[0], chunks[3]);
    ClipboardChunkReceiver receiver;
    for (std::size_t i = 0; i + 1 < chunks.size(); ++i) {
        EXPECT_EQ(receiver.on_chunk(chunks[i], kStart).event, Event::Progress);
        EXPECT_EQ(receiver.on_chunk(chunks[i], kStart).event,
                  Event::Progress);  // a duplicate is ignored
    }
    ChunkReceipt receipt = receiver.on_chunk(chunks.back(), kStart);
    EXPECT_EQ(receipt.event, Event::Completed);
    EXPECT_EQ(receipt.text, text);
    EXPECT_FALSE(receipt.ack);
    EXPECT_FALSE(receiver.on_chunk(chunks.back(), kStart).ack);

    EXPECT_EQ(status_of(receiver.finish(9, true, kStart)), Status::Complete);
    EXPECT_FALSE(receiver.finish(9, true, kStart));
    EXPECT_FALSE(receiver.on_chunk(chunks[0], kStart + 199ms).ack);
    receipt = receiver.on_chunk(chunks[0], kStart + 200ms);
    EXPECT_EQ(receipt.event, Event::AlreadyFinished);
    EXPECT_EQ(status_of(receipt.ack), Status::Complete);
}

TEST(ClipboardChunkReceiver, NotifiesTheSenderIfTheClipboardRefuses) {
    ClipboardChunkReceiver receiver;
    auto chunks = chunks_of(1, "text");
    EXPECT_EQ(receiver.on_chunk(chunks[0], kStart).event, Event::Completed);
    EXPECT_EQ(status_of(receiver.finish(1, false, kStart)), Status::Rejected);
    EXPECT_EQ(status_of(receiver.on_chunk(chunks[0], kStart + 1s).ack), Status::Rejected);
}

TEST(ClipboardChunkReceiver, ReportsReceivedChunksOnRequest) {
    ClipboardChunkReceiver receiver;
    auto chunks = chunks_of(1, std::string(9 * 1200, 'x'));
    receiver.on_chunk(chunks[0], kStart);
    auto ack = receiver.on_chunk(chunks[8], kStart).ack;
    ASSERT_TRUE(ack);
    EXPECT_EQ(ack->received_bitmap, (Bytes{0x80, 0x80}));
    EXPECT_FALSE(receiver.on_chunk(chunks[8], kStart + 49ms).ack);
    EXPECT_TRUE(receiver.on_chunk(chunks[8], kStart + 50ms).ack);
}

TEST(ClipboardChunkReceiver, RejectsInconsistentChunks) {
    struct Case {
        const char* name;
        void (*corrupt)(std::vector<ClipboardChunk>&);
        Event event;
    };
    const Case cases[] = {
        {"another text", [](auto& chunks) { chunks[1].text_sha256[0] ^= 1; }, Event::Mismatch},
        {"a changed byte", [](auto& chunks) { chunks[1].data[0] ^= 1; }, Event::IntegrityFailed},
        {"not a text", [](auto& chunks) { chunks = chunks_of(5, std::string(1300, '\xFF')); },
         Event::IntegrityFailed},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        auto chunks = chunks_of(5, std::string(1300, 'x'));
        c.corrupt(chunks);
        ClipboardChunkReceiver receiver;
        receiver.on_chunk(chunks[0], kStart);
        ChunkReceipt receipt = receiver.on_chunk(chunks[1], kStart);
        EXPECT_EQ(receipt.event, c.event);
        EXPECT_FALSE(receipt.text);
        EXPECT_EQ(status_of(receipt.ack), Status::Rejected);
        EXPECT_EQ(receiver.on_chunk(chunks[0], kStart).event, Event::AlreadyFinished);
    }
}

TEST(ClipboardChunkReceiver, AcceptsOnlyNewerTextsAndAFewAtATime) {
    ClipboardChunkReceiver receiver;
    auto event = [&](std::uint32_t transfer_id, Instant now) {
        return receiver.on_chunk(chunks_of(transfer_id, std::string(1300, 'x'))[0], now).event;
    };
    EXPECT_EQ(event(0xFFFFFFFF, kStart), Event::Progress);
    EXPECT_EQ(event(1, kStart), Event::Progress);  // transfer ids wrap around
    EXPECT_EQ(event(0xFFFFFFFF, kStart), Event::Stale);
    EXPECT_EQ(event(2, kStart), Event::Progress);
    EXPECT_EQ(event(3, kStart), Event::Progress);
    EXPECT_EQ(event(4, kStart), Event::RateLimited);
    EXPECT_EQ(event(3, kStart), Event::Progress);
    EXPECT_EQ(event(4, kStart + 249ms), Event::RateLimited);
    EXPECT_EQ(event(4, kStart + 250ms), Event::Progress);
    EXPECT_EQ(event(5, kStart + 250ms), Event::RateLimited);
}

TEST(ClipboardChunkReceiver, DropsATextThatStaysIncomplete) {
    ClipboardChunkReceiver receiver;
    receiver.on_chunk(chunks_of(1, std::string(1300, 'x'))[0], kStart);
    EXPECT_FALSE(receiver.expire(kStart + 29s));
    EXPECT_TRUE(receiver.expire(kStart + 30s));
    EXPECT_FALSE(receiver.expire(kStart + 30s));
}

}  // namespace
}  // namespace quillomar::protocol

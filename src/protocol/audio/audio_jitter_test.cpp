#include "protocol/audio/audio_jitter.h"

#include <gtest/gtest.h>

namespace quillomar::protocol {
namespace {

AudioOpusPacket packet(std::uint64_t sequence, std::uint64_t deadline_us) {
    AudioOpusPacket packet;
    packet.sequence = sequence;
    packet.deadline_us = deadline_us;
    return packet;
}

/// Returns the sequence number to play, "gap", or "" if there is nothing to play.
std::string pop(MicJitterBuffer& buffer, std::uint64_t now_us) {
    auto due = buffer.pop_due(now_us);
    if (auto* ready = std::get_if<AudioOpusPacket>(&due)) return std::to_string(ready->sequence);
    return std::holds_alternative<MicJitterBuffer::Concealment>(due) ? "gap" : "";
}

TEST(MicJitterBuffer, PlaysInOrderAndFillsGaps) {
    MicJitterBuffer buffer;
    EXPECT_EQ(pop(buffer, 0), "");
    buffer.insert(packet(2, 200'000));
    buffer.insert(packet(3, 200'000));
    buffer.insert(packet(1, 100'000));
    buffer.insert(packet(2, 200'000));
    EXPECT_EQ(pop(buffer, 99'999), "");
    EXPECT_EQ(pop(buffer, 200'000), "1");
    EXPECT_EQ(pop(buffer, 200'000), "2");
    EXPECT_EQ(pop(buffer, 320'000), "3");
    EXPECT_EQ(pop(buffer, 320'000), "gap");
    EXPECT_EQ(buffer.counters(), (MicJitterBuffer::Counters{3, 0, 1, 1, 0}));
}

TEST(MicJitterBuffer, DropsLatePackets) {
    MicJitterBuffer buffer;
    buffer.insert(packet(1, 0));
    buffer.insert(packet(2, 200'000));
    EXPECT_EQ(pop(buffer, 200'000), "2");
    EXPECT_EQ(buffer.counters().late, 1u);
}

TEST(MicJitterBuffer, BuffersAndRemembersThirtyTwoPackets) {
    MicJitterBuffer buffer;
    for (std::uint64_t sequence = 1; sequence <= 33; ++sequence)
        buffer.insert(packet(sequence, 1000 + sequence));
    buffer.insert(packet(33, 0));  // the packet was rejected before, but its number is known
    EXPECT_EQ(buffer.counters(), (MicJitterBuffer::Counters{0, 0, 1, 0, 1}));
    EXPECT_EQ(pop(buffer, 1001), "1");
    buffer.insert(packet(1, 1001));  // the number is no longer remembered
    EXPECT_EQ(pop(buffer, 1001), "1");
}

}  // namespace
}  // namespace quillomar::protocol

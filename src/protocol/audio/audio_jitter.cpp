#include "protocol/audio/audio_jitter.h"

#include <algorithm>

namespace quillomar::protocol {
namespace {

constexpr std::size_t kMaxSeen = 32;
constexpr std::size_t kMaxWaiting = 32;
constexpr std::uint64_t kLateAfterUs = 120'000;
constexpr std::uint32_t kConcealmentUs = 20'000;

}  // namespace

void MicJitterBuffer::insert(AudioOpusPacket packet) {
    if (std::find(seen_.begin(), seen_.end(), packet.sequence) != seen_.end()) {
        ++counters_.duplicates;
        return;
    }
    if (seen_.size() == kMaxSeen) seen_.pop_front();
    seen_.push_back(packet.sequence);
    if (packets_.size() == kMaxWaiting) {
        ++counters_.overflow;
        return;
    }
    auto later = std::upper_bound(packets_.begin(), packets_.end(), packet.deadline_us,
                                  [](std::uint64_t deadline, const AudioOpusPacket& waiting) {
                                      return deadline < waiting.deadline_us;
                                  });
    packets_.insert(later, std::move(packet));
}

MicJitterBuffer::Due MicJitterBuffer::pop_due(std::uint64_t now_us) {
    while (!packets_.empty()) {
        if (now_us < packets_.front().deadline_us) return Nothing{};
        AudioOpusPacket packet = std::move(packets_.front());
        packets_.pop_front();
        if (now_us - packet.deadline_us <= kLateAfterUs) {
            ++counters_.delivered;
            return packet;
        }
        ++counters_.late;
    }
    if (counters_.delivered == 0) return Nothing{};
    ++counters_.concealments;
    return Concealment{kConcealmentUs};
}

}  // namespace quillomar::protocol

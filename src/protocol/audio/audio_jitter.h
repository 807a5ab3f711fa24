#pragma once

#include <cstdint>
#include <deque>
#include <variant>

#include "protocol/audio/audio_packets.h"

namespace quillomar::protocol {

/// Puts the packets of a controller's microphone in order, drops copies and late ones, and tells of gaps.
class MicJitterBuffer {
 public:
    struct Nothing {};
    struct Concealment {
        std::uint32_t duration_us;
    };
    using Due = std::variant<Nothing, Concealment, AudioOpusPacket>;

    struct Counters {
        std::uint64_t delivered = 0;
        std::uint64_t late = 0;
        std::uint64_t duplicates = 0;
        std::uint64_t concealments = 0;
        std::uint64_t overflow = 0;
        DEBUG_FIELDS(Counters, delivered, late, duplicates, concealments, overflow)
    };

    void insert(AudioOpusPacket packet);
    /// What to play at this time, by the clock of the packets' deadlines.
    Due pop_due(std::uint64_t now_us);

    const Counters& counters() const { return counters_; }

 private:
    std::deque<std::uint64_t> seen_;       ///< the sequence numbers offered last
    std::deque<AudioOpusPacket> packets_;  ///< waiting, by deadline
    Counters counters_;
};

}  // namespace quillomar::protocol

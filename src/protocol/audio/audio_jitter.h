#pragma once

#include <cstdint>
#include <deque>
#include <variant>

#include "protocol/audio/audio_packets.h"

namespace quillomar::protocol {

/// Sorts the packets from a controller's microphone, drops duplicates and late packets, and reports gaps.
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
    /// Returns what to play at this time. `now_us` uses the clock of the packets' deadlines.
    Due pop_due(std::uint64_t now_us);

    const Counters& counters() const { return counters_; }

 private:
    std::deque<std::uint64_t> seen_;       ///< last sequence numbers that were passed to insert()
    std::deque<AudioOpusPacket> packets_;  ///< packets that wait to be played, ordered by deadline
    Counters counters_;
};

}  // namespace quillomar::protocol

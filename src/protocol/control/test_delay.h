#pragma once

#include <cstdint>
#include <expected>

#include "base/bytes.h"
#include "protocol/error.h"

namespace quillomar::protocol {

/// The host's probe for measuring the network path to the controller, and the controller's reply.
struct TestDelayBody {
    static constexpr std::uint8_t kReply = 0x01;
    static constexpr std::uint16_t kMaxLossPermille = 1000;

    std::uint8_t flags = 0;
    std::uint64_t probe_id = 0;
    std::uint64_t probe_sent_us = 0;  ///< host's clock, since the Unix epoch
    std::uint32_t bitrate_kbps = 0;
    std::uint16_t loss_permille = 0;

    bool is_reply() const { return (flags & kReply) != 0; }
    TestDelayBody reply_with_loss(std::uint32_t loss_permille) const;

    static std::expected<TestDelayBody, ProtocolError> decode(ByteView payload);
    Bytes encode() const;
    DEBUG_FIELDS(TestDelayBody, flags, probe_id, probe_sent_us, bitrate_kbps, loss_permille)
};

}  // namespace quillomar::protocol

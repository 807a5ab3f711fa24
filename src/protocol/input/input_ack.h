#pragma once

#include <cstdint>
#include <expected>

#include "base/bytes.h"
#include "protocol/input/input_error.h"

namespace quillomar::protocol {

enum class AckStatus : std::uint8_t {
    ParsedAccepted = 1,
    ParsedRejected = 2,
    ServiceAccepted = 3,
    ServiceDenied = 4,
    OsInjectOk = 5,
    OsInjectFail = 6,
};

/// The host's status report for a range of input events. ack_word, ack_half and ack_tag are part of the
/// format, but always 0.
struct InputAck {
    AckStatus status = AckStatus::OsInjectOk;
    std::uint64_t first_event_id = 0;
    std::uint64_t last_event_id = 0;
    std::uint32_t ack_word = 0;
    std::uint16_t ack_half = 0;
    std::uint64_t ack_tag = 0;

    static std::expected<InputAck, InputPayloadError> decode(ByteView payload);
    /// Returns an error if the last event id is less than the first one.
    std::expected<Bytes, InputPayloadError> encode() const;
    DEBUG_FIELDS(InputAck, status, first_event_id, last_event_id, ack_word, ack_half, ack_tag)
};

}  // namespace quillomar::protocol

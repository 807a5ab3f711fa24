#include "protocol/input/input_ack.h"

#include "base/result.h"

namespace quillomar::protocol {
namespace {

using namespace input_error;

constexpr std::uint8_t kSchemaVersion = 1;
constexpr std::size_t kLen = 34;

}  // namespace

std::expected<InputAck, InputPayloadError> InputAck::decode(ByteView payload) {
    if (payload.size() != kLen) return fail(AckPayloadLength{payload.size()});
    base::ByteReader reader(payload);
    if (std::uint8_t version = reader.u8(); version != kSchemaVersion)
        return fail(InvalidSchemaVersion{version});
    const std::uint8_t status_number = reader.u8();
    const auto status = base::enumerator<AckStatus>(status_number);
    if (!status) return fail(UnknownAckStatus{status_number});
    InputAck ack;
    ack.status = *status;
    ack.first_event_id = reader.u64();
    ack.last_event_id = reader.u64();
    if (ack.last_event_id < ack.first_event_id) {
        return fail(AckLastBeforeFirst{ack.first_event_id, ack.last_event_id});
    }
    ack.ack_word = reader.u32();
    ack.ack_half = reader.u16();
    std::uint8_t reserved = reader.u8() | reader.u8();
    if (reserved != 0) return fail(ReservedByteNonZero{reserved});
    ack.ack_tag = reader.u64();
    return ack;
}

std::expected<Bytes, InputPayloadError> InputAck::encode() const {
    if (last_event_id < first_event_id) return fail(AckLastBeforeFirst{first_event_id, last_event_id});
    Bytes out;
    out.reserve(kLen);
    base::ByteWriter(out)
        .u8(kSchemaVersion)
        .u8(static_cast<std::uint8_t>(status))
        .u64(first_event_id)
        .u64(last_event_id)
        .u32(ack_word)
        .u16(ack_half)
        .u16(0)
        .u64(ack_tag);
    return out;
}

}  // namespace quillomar::protocol

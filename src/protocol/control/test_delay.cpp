#include "protocol/control/test_delay.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/result.h"

namespace quillomar::protocol {
namespace {

constexpr std::size_t kLen = 23;
constexpr std::size_t kLenWithoutLoss = 21;

}  // namespace

TestDelayBody TestDelayBody::reply_with_loss(std::uint32_t loss) const {
    TestDelayBody reply = *this;
    reply.flags |= kReply;
    reply.loss_permille = static_cast<std::uint16_t>(std::min<std::uint32_t>(loss, kMaxLossPermille));
    return reply;
}

std::expected<TestDelayBody, ProtocolError> TestDelayBody::decode(ByteView payload) {
    if (payload.size() != kLen && payload.size() != kLenWithoutLoss) {
        return fail(protocol_error::ControlTestDelay{
            fmt::format("invalid test-delay body length: {}", payload.size())});
    }
    base::ByteReader reader(payload);
    TestDelayBody body;
    body.flags = reader.u8();
    body.probe_id = reader.u64();
    body.probe_sent_us = reader.u64();
    body.bitrate_kbps = reader.u32();
    if (reader.remaining() > 0) body.loss_permille = std::min(reader.u16(), kMaxLossPermille);
    return body;
}

Bytes TestDelayBody::encode() const {
    Bytes out;
    out.reserve(kLen);
    base::ByteWriter(out).u8(flags).u64(probe_id).u64(probe_sent_us).u32(bitrate_kbps).u16(loss_permille);
    return out;
}

}  // namespace quillomar::protocol

#pragma once

#include "base/debug_form.h"
#include "crypto/suite.h"
#include "protocol/relay/relay_fields.h"

namespace quillomar::protocol {

/// A relay's signed request that a host opens its NAT for a controller: one line of text.
struct PunchInstruction {
    std::uint64_t connection_id = 0;
    base::SocketAddress client_addr;
    std::string region;
    std::uint64_t nonce = 0;
    std::uint64_t timestamp_us = 0;
    crypto::Signature signature{};
    DEBUG_FIELDS(PunchInstruction, connection_id, client_addr, region, nonce, timestamp_us, signature)
};
Bytes punch_signed_preimage_v1(const PunchInstruction& punch);
std::string encode_punch_instruction(const PunchInstruction& punch);
std::optional<PunchInstruction> parse_punch_instruction(ByteView payload);

}  // namespace quillomar::protocol

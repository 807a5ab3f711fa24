#include "protocol/relay/punch_instruction.h"

#include <fmt/format.h>

#include "base/hex.h"
#include "base/strings.h"
#include "base/utf8.h"
#include "protocol/relay/relay_texts.h"

namespace quillomar::protocol {

Bytes punch_signed_preimage_v1(const PunchInstruction& punch) {
    RelayWriter out("ZQ-PUNCH1-signed-v1");
    out.u64(punch.connection_id).address(punch.client_addr).long_text(punch.region);
    return out.u64(punch.nonce).u64(punch.timestamp_us).take();
}

std::string encode_punch_instruction(const PunchInstruction& punch) {
    return fmt::format("ZQ-PUNCH1 cid={} client_addr={} region={} nonce={} timestamp_us={} sig={}\n",
                       cid_text(punch.connection_id), punch.client_addr.text(), punch.region, punch.nonce,
                       punch.timestamp_us, base::to_hex(punch.signature));
}

std::optional<PunchInstruction> parse_punch_instruction(ByteView payload) {
    if (!base::is_utf8(payload)) return std::nullopt;
    std::vector<std::string_view> tokens = base::split_whitespace(text_of(payload));
    if (tokens.empty() || tokens[0] != "ZQ-PUNCH1") return std::nullopt;
    KeyValues fields = read_key_values(std::span(tokens).subspan(1));
    auto connection_id = parse_fed_cid(fields.get("cid").value_or(""));
    auto client_addr = base::SocketAddress::parse(fields.get("client_addr").value_or(""));
    std::string_view region = fields.get("region").value_or("");
    auto nonce = number_of(fields, "nonce");
    auto timestamp_us = number_of(fields, "timestamp_us");
    auto signature = decode_hex_array<64>(fields.get("sig").value_or(""));
    if (!connection_id || !client_addr || region.empty() || !nonce || !timestamp_us || !signature)
        return std::nullopt;
    return PunchInstruction{*connection_id, *client_addr,  std::string(region),
                            *nonce,         *timestamp_us, *signature};
}

}  // namespace quillomar::protocol

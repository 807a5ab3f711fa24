#include "protocol/relay/peer_record.h"

#include <fmt/format.h>

#include "base/debug_form.h"
#include "base/hex.h"
#include "base/strings.h"
#include "base/utf8.h"
#include "protocol/relay/relay_texts.h"

namespace quillomar::protocol {
namespace {

template <std::size_t N>
std::expected<std::array<std::uint8_t, N>, std::string> hex_field(const KeyValues& fields,
                                                                  std::string_view key) {
    TRY(std::string_view text, require_field(fields, key));
    return decode_hex_exactly<N>(text);
}

std::string public_ip_text(const PeerRecord& record) {
    return record.public_ip ? record.public_ip->text() : "";
}

}  // namespace

std::string peer_id_of(std::uint64_t connection_id) { return fmt::format("cid:{:016x}", connection_id); }

std::string pop_peer_record_v2(const PeerRecord& record) {
    return fmt::format(
        "quillomar-pop-peer-record-v2\npeer_id={}\nhost_public_key={}\npop_region={}\nrelay_addr={}\npublic_"
        "ip={}\n"
        "generation={}\n",
        record.peer_id, base::to_hex(record.host_public_key), record.pop_region, record.relay_addr.text(),
        public_ip_text(record), record.generation);
}

std::string encode_federation_delta(const PeerRecord& record) {
    return fmt::format(
        "ZQ-FED1 DELTA version=2 peer_id={} host_public_key={} pop_region={} relay_addr={} public_ip={} "
        "generation={} "
        "owner_signature={}\n",
        record.peer_id, base::to_hex(record.host_public_key), record.pop_region, record.relay_addr.text(),
        public_ip_text(record), record.generation, base::to_hex(record.owner_signature));
}

bool is_federation_message(ByteView datagram) { return has_tag(datagram, "ZQ-FED1 "); }

std::expected<PeerRecord, std::string> decode_federation_delta(ByteView datagram) {
    if (!base::is_utf8(datagram)) return fail("utf8: invalid sequence");
    std::vector<std::string_view> tokens = base::split_whitespace(text_of(datagram));
    if (tokens.size() < 2 || tokens[0] != "ZQ-FED1" || tokens[1] != "DELTA") {
        return fail("expected ZQ-FED1 DELTA");
    }
    KeyValues fields = read_key_values(std::span(tokens).subspan(2));
    if (fields.malformed)
        return fail(fmt::format("bad field {}; expected key=value", base::printable(*fields.malformed)));

    TRY(std::string_view version, require_field(fields, "version"));
    if (version != "2") return fail("unsupported ZQ-FED1 DELTA version");
    if (fields.get("owner_public_key")) {
        return fail("legacy owner_public_key deltas are not accepted");
    }
    PeerRecord record;
    TRY(record.peer_id, require_field(fields, "peer_id"));
    TRY(record.host_public_key, hex_field<32>(fields, "host_public_key"));
    TRY(record.pop_region, require_field(fields, "pop_region"));
    TRY(std::string_view relay_addr, require_field(fields, "relay_addr"));
    auto address = base::SocketAddress::parse(relay_addr);
    if (!address) return fail("bad relay_addr: invalid socket address");
    record.relay_addr = *address;
    TRY(std::string_view public_ip, require_field(fields, "public_ip"));
    if (!public_ip.empty()) {
        record.public_ip = base::IpAddress::parse(public_ip);
        if (!record.public_ip) return fail("bad public_ip: invalid IP address");
    }
    TRY(std::string_view generation, require_field(fields, "generation"));
    auto number = base::parse_u64(generation);
    if (!number) return fail("bad generation: not an unsigned 64-bit number");
    record.generation = *number;
    TRY(record.owner_signature, hex_field<64>(fields, "owner_signature"));
    return record;
}

}  // namespace quillomar::protocol

#include "protocol/relay/rendezvous_request.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/hex.h"
#include "base/strings.h"
#include "protocol/relay/relay_texts.h"

namespace quillomar::protocol {
namespace {

std::string_view nat_text(ClientNatType nat) {
    if (nat == ClientNatType::Cone) return "cone";
    return nat == ClientNatType::Symmetric ? "symmetric" : "unknown";
}

ClientNatType nat_of(std::string_view text) {
    if (text == "cone" || text == "asym" || text == "asymmetric") return ClientNatType::Cone;
    if (text == "sym" || text == "symmetric") return ClientNatType::Symmetric;
    return ClientNatType::Unknown;
}

std::optional<std::uint32_t> version_of(std::string_view text) {
    auto version = base::parse_u64(text);
    if (!version || *version > UINT32_MAX) return std::nullopt;
    return static_cast<std::uint32_t>(*version);
}

}  // namespace

std::string encode_rv1_request(const RendezvousRequest& request) {
    std::string text =
        fmt::format("ZQ-RV1 REQUEST host_id={} client_id={} nat_type={} udp_port={}", request.host_id,
                    request.client_id, nat_text(request.nat), request.udp_port);
    if (request.source_cookie) text += " source_cookie=" + *request.source_cookie;
    if (request.request_nonce) text += " rv=2 request_nonce=" + base::to_hex(*request.request_nonce);
    return text + "\n";
}

std::optional<RendezvousRequest> parse_rv1_request(ByteView datagram) {
    std::vector<std::string_view> tokens = base::split_whitespace(text_of(datagram));
    if (tokens.size() < 2 || tokens[0] != "ZQ-RV1" || tokens[1] != "REQUEST") return std::nullopt;
    KeyValues fields = read_key_values(std::span(tokens).subspan(2));

    RendezvousRequest request;
    auto host_id = fields.get("host_id");
    if (!host_id) return std::nullopt;
    request.host_id = *host_id;
    if (auto nat = fields.get("nat_type")) request.nat = nat_of(*nat);
    if (auto cookie = fields.get("source_cookie")) request.source_cookie = *cookie;
    if (auto nonce = decode_hex_array<32>(fields.get("request_nonce").value_or("")))
        request.request_nonce = *nonce;
    if (auto rv = fields.get("rv")) request.rv = version_of(*rv);

    static constexpr std::string_view kKnown[] = {"host_id", "nat_type", "source_cookie", "request_nonce",
                                                  "rv"};
    bool repeats =
        std::any_of(std::begin(kKnown), std::end(kKnown), [&](auto key) { return fields.repeats(key); });
    if (request.rv == 2 && repeats) return std::nullopt;
    return request;
}

}  // namespace quillomar::protocol

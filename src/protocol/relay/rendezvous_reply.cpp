#include "protocol/relay/rendezvous_reply.h"

#include <fmt/format.h>

#include <set>

#include "base/hex.h"
#include "base/strings.h"
#include "base/utf8.h"
#include "protocol/relay/relay_texts.h"

namespace quillomar::protocol {
namespace {

using base::SocketAddress;

constexpr std::uint8_t kRelayMode = 0;

bool has_transport_section(const RelayOffer& offer) {
    return offer.relay_tcp_addr || offer.tcp_relay || offer.udp_relay || offer.udp_punch;
}

std::string_view preimage_tag(bool transport, bool bound) {
    if (transport) return bound ? "ZQ-RV1-RELAY-transport-signed-v2" : "ZQ-RV1-RELAY-transport-signed-v1";
    return bound ? "ZQ-RV1-RELAY-signed-v2" : "ZQ-RV1-RELAY-signed-v1";
}

void append(std::string& text, std::string_view key, const std::optional<SocketAddress>& address) {
    if (address) text += fmt::format(" {}={}", key, address->text());
}

std::expected<SocketAddress, std::string> read_address(std::string_view name, std::string_view value) {
    auto address = SocketAddress::parse(value);
    if (!address) return fail(fmt::format("bad {}: invalid socket address", name));
    return *address;
}

std::expected<std::uint64_t, std::string> read_number(std::string_view name, std::string_view value) {
    auto number = base::parse_u64(value);
    if (!number) return fail(fmt::format("bad ZQ-RV1 {}", name));
    return *number;
}

void read_capabilities(RelayOffer& offer, std::string_view list) {
    offer.tcp_relay = offer.udp_relay = offer.udp_punch = false;
    while (!list.empty()) {
        std::string_view entry = list.substr(0, list.find(','));
        if (entry == "tcp_relay") offer.tcp_relay = true;
        if (entry == "udp_relay") offer.udp_relay = true;
        if (entry == "udp_punch") offer.udp_punch = true;
        list.remove_prefix(std::min(entry.size() + 1, list.size()));
    }
}

/// Stores a field that may occur only once. Returns false if the key is unknown.
std::expected<bool, std::string> read_field(ParsedRendezvousReply& reply, std::string_view key,
                                            std::string_view value) {
    RelayOffer& offer = reply.offer;
    if (key == "addr") {
        TRY(offer.addr, read_address("relay addr", value));
    } else if (key == "region") {
        offer.region = value;
    } else if (key == "host_addr") {
        TRY(offer.host_addr, read_address("host addr", value));
    } else if (key == "client_addr") {
        TRY(offer.client_addr, read_address("client addr", value));
    } else if (key == "lan_addr") {
        TRY(offer.lan_addr, read_address("lan addr", value));
    } else if (key == "relay_tcp_addr") {
        TRY(offer.relay_tcp_addr, read_address("relay tcp addr", value));
    } else if (key == "transport_caps") {
        read_capabilities(offer, value);
    } else if (key == "force_relay") {
        offer.force_relay = value == "1" || value == "true";
    } else if (key == "nonce") {
        TRY(reply.nonce, read_number("nonce", value));
    } else if (key == "timestamp_us") {
        TRY(reply.timestamp_us, read_number("timestamp", value));
    } else if (key == "sig") {
        TRY(reply.signature, decode_hex_array<64>(value));
    } else if (key == "source_cookie") {
        reply.source_cookie = value;
    } else if (key == "rv") {
        reply.rv = value;
    } else {
        return false;
    }
    return true;
}

std::expected<void, std::string> check_mode(const std::vector<std::string>& modes) {
    if (modes.empty()) return fail("ZQ-RV1 mode: missing rendezvous mode");
    if (modes.size() > 1) return fail("ZQ-RV1 mode: duplicate rendezvous mode");
    if (modes[0] != "0" && modes[0] != "1") return fail("ZQ-RV1 mode: bad rendezvous mode value");
    if (modes[0] == "1") return fail("ZQ-RV1 RELAY reply carried a non-RELAY mode");
    return {};
}

std::expected<void, std::string> check_binding(const ParsedRendezvousReply& reply,
                                               const RendezvousV2Binding& binding) {
    const std::vector<std::string>& nonces = reply.client_request_nonces;
    if (reply.duplicate) return fail("duplicate ZQ-RV1 key rejected under rv=2 strict grammar");
    if (reply.rv != "2") return fail("v1-only ZQ-RV1 reply refused under rv=2 version lock");
    if (nonces.empty()) return fail("missing ZQ-RV1 client_request_nonce under rv=2");
    if (nonces.size() > 1) return fail("duplicate ZQ-RV1 client_request_nonce");
    auto nonce = decode_hex_array<32>(nonces[0]);
    if (!nonce) return fail("bad ZQ-RV1 client_request_nonce: " + nonce.error());
    if (*nonce != binding.client_request_nonce) {
        return fail("ZQ-RV1 client_request_nonce does not match this attempt");
    }
    return check_mode(reply.modes);
}

}  // namespace

Bytes pop_rendezvous_reply_preimage(const RelayOffer& offer,
                                    const std::optional<RendezvousV2Binding>& binding,
                                    const ReplyStamp& stamp) {
    bool transport = has_transport_section(offer);
    RelayWriter out(preimage_tag(transport, binding.has_value()));
    out.address(offer.addr).long_text(offer.region).optional_address(offer.host_addr);
    out.optional_address(offer.client_addr).optional_address(offer.lan_addr).u8(offer.force_relay);
    if (transport) {
        out.optional_address(offer.relay_tcp_addr);
        out.u8(static_cast<std::uint8_t>(offer.tcp_relay | offer.udp_relay << 1 | offer.udp_punch << 2));
    }
    if (binding) out.bytes(binding->client_request_nonce).bytes(binding->host_digest).u8(kRelayMode);
    return out.u64(stamp.nonce).u64(stamp.timestamp_us).take();
}

std::string build_rv1_relay_reply(RelayOffer offer, const crypto::Secret32& signing_key, std::uint64_t now_us,
                                  const std::optional<std::string>& source_cookie,
                                  const std::optional<RendezvousV2Binding>& binding) {
    if (!offer.tcp_relay) offer.udp_relay = offer.udp_punch = false;
    std::uint64_t port = offer.client_addr ? offer.client_addr->port : 0;
    ReplyStamp stamp{now_us ^ port << 11, now_us};
    crypto::Signature signature = crypto::default_suite().ed25519_sign(
        signing_key, pop_rendezvous_reply_preimage(offer, binding, stamp));

    std::string text = fmt::format("ZQ-RV1 RELAY addr={} region={}", offer.addr.text(), offer.region);
    append(text, "host_addr", offer.host_addr);
    append(text, "client_addr", offer.client_addr);
    text += fmt::format(" force_relay={} nonce={} timestamp_us={} sig={}", offer.force_relay, stamp.nonce,
                        stamp.timestamp_us, base::to_hex(signature));
    append(text, "lan_addr", offer.lan_addr);
    append(text, "relay_tcp_addr", offer.relay_tcp_addr);
    if (offer.tcp_relay) {
        text += " transport_caps=tcp_relay";
        if (offer.udp_relay) text += ",udp_relay";
        if (offer.udp_punch) text += ",udp_punch";
    }
    if (binding) {
        text += fmt::format(" rv=2 client_request_nonce={} mode={}",
                            base::to_hex(binding->client_request_nonce), kRelayMode);
    }
    if (source_cookie) text += " source_cookie=" + *source_cookie;
    return text + "\n";
}

std::expected<ParsedRendezvousReply, std::string> parse_rendezvous_reply_parts(ByteView datagram) {
    if (!base::is_utf8(datagram)) return fail("reply was not utf8: invalid sequence");
    std::vector<std::string_view> tokens = base::split_whitespace(text_of(datagram));
    if (tokens.size() < 2 || tokens[0] != "ZQ-RV1" || tokens[1] != "RELAY") {
        return fail("unexpected reply prefix");
    }
    ParsedRendezvousReply reply;
    std::set<std::string_view> seen;
    for (std::string_view token : std::span(tokens).subspan(2)) {
        std::size_t equals = token.find('=');
        if (equals == std::string_view::npos) continue;
        std::string_view key = token.substr(0, equals);
        std::string_view value = token.substr(equals + 1);
        if (key == "client_request_nonce") {
            reply.client_request_nonces.emplace_back(value);
        } else if (key == "mode") {
            reply.modes.emplace_back(value);
        } else {
            TRY(bool known, read_field(reply, key, value));
            if (known && !seen.insert(key).second) reply.duplicate = true;
        }
    }
    if (!seen.count("addr")) return fail("missing relay addr");
    return reply;
}

std::expected<void, std::string> verify_rendezvous_reply(const ParsedRendezvousReply& reply,
                                                         const RendezvousExpectation& expected) {
    if (!reply.nonce) return fail("missing ZQ-RV1 nonce");
    if (!reply.timestamp_us) return fail("missing ZQ-RV1 timestamp");
    if (!reply.signature) return fail("missing ZQ-RV1 signature");

    auto fresh = check_signature_freshness(*reply.timestamp_us, expected.now_us);
    if (expected.binding) {
        TRY_DO(check_binding(reply, *expected.binding));
        if (expected.known_federated) {
            return fail("ZQ-RV1 RELAY reply for a known-federated host (downgrade refused)");
        }
    } else if (!fresh) {
        return fresh;
    }
    Bytes preimage =
        pop_rendezvous_reply_preimage(reply.offer, expected.binding, {*reply.nonce, *reply.timestamp_us});
    if (!crypto::default_suite().ed25519_verify(expected.pop_key, preimage, *reply.signature)) {
        return fail(std::string(expected.binding ? "bad ZQ-RV1 v2 signature" : "bad ZQ-RV1 signature"));
    }
    return fresh;
}

}  // namespace quillomar::protocol

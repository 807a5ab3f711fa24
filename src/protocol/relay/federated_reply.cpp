#include "protocol/relay/federated_reply.h"

#include <fmt/format.h>

#include <bit>

#include "base/hex.h"
#include "protocol/relay/relay_texts.h"

namespace quillomar::protocol {
namespace {

constexpr std::uint8_t kFederatedMode = 1;
constexpr std::size_t kMaxHomeRegionLen = 64;

using Binding = std::optional<RendezvousV2Binding>;

ReplyStamp stamp_of(std::uint64_t connection_id, int rotation, std::uint64_t now_us) {
    return {now_us ^ std::rotl(connection_id, rotation), now_us};
}

void write_binding(RelayWriter& out, const Binding& binding) {
    if (binding) out.bytes(binding->client_request_nonce).bytes(binding->host_digest);
}

std::string binding_text(const Binding& binding) {
    if (!binding) return "";
    return " rv=2 client_request_nonce=" + base::to_hex(binding->client_request_nonce);
}

/// Returns the end of every line: the stamp and the signature.
std::string signed_end(const crypto::Secret32& signing_key, ByteView preimage, const ReplyStamp& stamp) {
    return fmt::format(" nonce={} timestamp_us={} sig={}\n", stamp.nonce, stamp.timestamp_us,
                       base::to_hex(crypto::default_suite().ed25519_sign(signing_key, preimage)));
}

bool verifies(const SignedLineCheck& check, ByteView preimage, const crypto::Signature& signature) {
    return crypto::default_suite().ed25519_verify(check.pop_key, preimage, signature).has_value();
}

/// The fields that all lines contain. Readers that return std::nullopt on failure don't need its error
/// messages.
struct LineEnd {
    std::uint64_t connection_id = 0;
    ReplyStamp stamp;
    crypto::Signature signature{};
};
std::optional<LineEnd> read_line_end(const KeyValues& fields) {
    auto connection_id = parse_fed_cid(fields.get("cid").value_or(""));
    auto nonce = number_of(fields, "nonce");
    auto timestamp_us = number_of(fields, "timestamp_us");
    auto signature = decode_hex_array<64>(fields.get("sig").value_or(""));
    if (!connection_id || !nonce || !timestamp_us || !signature) return std::nullopt;
    return LineEnd{*connection_id, {*nonce, *timestamp_us}, *signature};
}
bool is_genuine(const KeyValues& fields, const LineEnd& end, ByteView preimage,
                const SignedLineCheck& check) {
    if (check.binding) {
        auto nonce = decode_hex_array<32>(fields.get("client_request_nonce").value_or(""));
        if (!fields.strict() || fields.get("rv") != "2") return false;
        if (nonce != check.binding->client_request_nonce) return false;
        if (!check_signature_freshness(end.stamp.timestamp_us, check.now_us)) return false;
    }
    return verifies(check, preimage, end.signature);
}

std::unexpected<std::string> refuse(std::string_view reason) {
    return fail(fmt::format("ZQ-RV1 FED-REPLY: {}", reason));
}

template <std::size_t N>
std::expected<std::array<std::uint8_t, N>, std::string> read_hex(const KeyValues& fields,
                                                                 std::string_view key) {
    TRY(std::string_view text, require_field(fields, key));
    return decode_hex_array<N>(text);
}

std::expected<base::SocketAddress, std::string> read_address(const KeyValues& fields, std::string_view key) {
    TRY(std::string_view text, require_field(fields, key));
    auto address = base::SocketAddress::parse(text);
    if (!address) return fail(fmt::format("bad {}: invalid socket address", key));
    return *address;
}

std::expected<void, std::string> check_fed_reply_binding(const KeyValues& fields,
                                                         const RendezvousV2Binding& binding) {
    if (!fields.strict()) return fail("duplicate or malformed token rejected under rv=2 strict grammar");
    if (fields.get("rv") != "2") return fail("v1-only reply refused under rv=2 version lock");
    auto nonce_text = fields.get("client_request_nonce");
    if (!nonce_text) return fail("missing client_request_nonce under rv=2");
    TRY(Nonce32 nonce, decode_hex_array<32>(*nonce_text));
    if (nonce != binding.client_request_nonce) {
        return fail("client_request_nonce does not match this attempt");
    }
    auto mode = fields.get("mode");
    if (!mode) return fail("missing mode under rv=2");
    if (mode != "0" && mode != "1") return fail("non-canonical mode under rv=2");
    if (mode == "0") return fail("FED-REPLY mode must be exactly Fed");
    return {};
}

struct SignedFederatedReply {
    FederatedReply reply;
    ReplyStamp stamp;
    crypto::Signature signature{};
};
std::expected<SignedFederatedReply, std::string> read_fed_reply(const KeyValues& fields) {
    SignedFederatedReply line;
    FederatedReply& reply = line.reply;
    auto connection_id = parse_fed_cid(fields.get("cid").value_or(""));
    if (!connection_id) return fail("bad cid");
    reply.connection_id = *connection_id;
    TRY(reply.candidate_nonce, read_hex<32>(fields, "candidate_nonce"));
    TRY(reply.home_region, require_field(fields, "home_region"));
    TRY(reply.home_tcp_addr, read_address(fields, "home_tcp_addr"));
    TRY(reply.entry_tcp_addr, read_address(fields, "entry_tcp_addr"));
    TRY(reply.home_challenge_nonce, read_hex<32>(fields, "home_challenge_nonce"));
    reply.tcp_required = fields.get("tcp_required") == "1";
    auto nonce = number_of(fields, "nonce");
    if (!nonce) return fail("bad nonce");
    auto timestamp_us = number_of(fields, "timestamp_us");
    if (!timestamp_us) return fail("bad timestamp");
    line.stamp = {*nonce, *timestamp_us};
    TRY(line.signature, read_hex<64>(fields, "sig"));
    return line;
}

}  // namespace

Bytes pop_fed_hint_reply_preimage(const FederatedHint& hint, const Binding& binding,
                                  const ReplyStamp& stamp) {
    RelayWriter out(binding ? "ZQ-RV1-FEDERATED-hint-signed-v2" : "ZQ-RV1-FEDERATED-hint-signed-v1");
    out.u64(hint.connection_id).u8(hint.tcp_required).long_text(hint.region);
    write_binding(out, binding);
    return out.u64(stamp.nonce).u64(stamp.timestamp_us).take();
}

std::string build_federated_hint(const FederatedHint& hint, const crypto::Secret32& signing_key,
                                 std::uint64_t now_us, const Binding& binding) {
    ReplyStamp stamp = stamp_of(hint.connection_id, 29, now_us);
    return fmt::format("ZQ-RV1 FEDERATED cid={} tcp_required={:d} region={}{}", cid_text(hint.connection_id),
                       hint.tcp_required, hint.region, binding_text(binding)) +
           signed_end(signing_key, pop_fed_hint_reply_preimage(hint, binding, stamp), stamp);
}

std::optional<FederatedHint> parse_federated_hint(ByteView datagram, const SignedLineCheck& check) {
    auto fields = fed_reply_kv(datagram, "FEDERATED");
    if (!fields) return std::nullopt;
    auto end = read_line_end(*fields);
    auto region = fields->get("region");
    if (!end || !region) return std::nullopt;
    FederatedHint hint{end->connection_id, fields->get("tcp_required") == "1", std::string(*region)};
    Bytes preimage = pop_fed_hint_reply_preimage(hint, check.binding, end->stamp);
    return is_genuine(*fields, *end, preimage, check) ? std::optional(hint) : std::nullopt;
}

Bytes pop_fed_cookie_reply_preimage(const FedCookieReply& reply, const Binding& binding,
                                    const ReplyStamp& stamp) {
    RelayWriter out(binding ? "ZQ-RV1-FED-COOKIE-signed-v2" : "ZQ-RV1-FED-COOKIE-signed-v1");
    out.u64(reply.connection_id).long_bytes(reply.cookie);
    write_binding(out, binding);
    return out.u64(stamp.nonce).u64(stamp.timestamp_us).take();
}

std::string build_fed_cookie_reply(const FedCookieReply& reply, const crypto::Secret32& signing_key,
                                   std::uint64_t now_us, const Binding& binding) {
    ReplyStamp stamp = stamp_of(reply.connection_id, 31, now_us);
    return fmt::format("ZQ-RV1 FED-COOKIE cid={} cookie={}{}", cid_text(reply.connection_id),
                       base::to_hex(reply.cookie), binding_text(binding)) +
           signed_end(signing_key, pop_fed_cookie_reply_preimage(reply, binding, stamp), stamp);
}

std::optional<FedCookieReply> parse_fed_cookie_reply(ByteView datagram, const SignedLineCheck& check) {
    auto fields = fed_reply_kv(datagram, "FED-COOKIE");
    if (!fields) return std::nullopt;
    auto end = read_line_end(*fields);
    auto cookie = decode_hex_array<32>(fields->get("cookie").value_or(""));
    if (!end || !cookie) return std::nullopt;
    FedCookieReply reply{end->connection_id, *cookie};
    Bytes preimage = pop_fed_cookie_reply_preimage(reply, check.binding, end->stamp);
    return is_genuine(*fields, *end, preimage, check) ? std::optional(reply) : std::nullopt;
}

std::expected<Bytes, std::string> pop_fed_reply_preimage(const FederatedReply& reply, const Binding& binding,
                                                         const ReplyStamp& stamp) {
    RelayWriter out(binding ? "ZQ-RV1-FED-REPLY-signed-v2" : "ZQ-RV1-FED-REPLY-signed-v1");
    if (reply.home_region.size() > kMaxHomeRegionLen) out.refuse("fed reply home_region too long");
    out.u64(reply.connection_id).bytes(reply.candidate_nonce).long_text(reply.home_region);
    out.bytes(reply.home_challenge_nonce).address(reply.home_tcp_addr).address(reply.entry_tcp_addr);
    out.u8(reply.tcp_required);
    write_binding(out, binding);
    if (binding) out.u8(kFederatedMode);
    return out.u64(stamp.nonce).u64(stamp.timestamp_us).finish();
}

std::expected<std::string, std::string> build_fed_reply(const FederatedReply& reply,
                                                        const crypto::Secret32& signing_key,
                                                        std::uint64_t now_us, const Binding& binding) {
    ReplyStamp stamp = stamp_of(reply.connection_id, 37, now_us);
    TRY(Bytes preimage, pop_fed_reply_preimage(reply, binding, stamp));
    std::string text = fmt::format(
        "ZQ-RV1 FED-REPLY cid={} candidate_nonce={} home_region={} home_tcp_addr={} entry_tcp_addr={} "
        "home_challenge_nonce={} tcp_required={:d}",
        cid_text(reply.connection_id), base::to_hex(reply.candidate_nonce), reply.home_region,
        reply.home_tcp_addr.text(), reply.entry_tcp_addr.text(), base::to_hex(reply.home_challenge_nonce),
        reply.tcp_required);
    if (binding) text += binding_text(binding) + fmt::format(" mode={}", kFederatedMode);
    return text + signed_end(signing_key, preimage, stamp);
}

std::expected<FederatedReply, std::string> parse_fed_reply(ByteView datagram, const SignedLineCheck& check) {
    TRY(KeyValues fields, fed_reply_kv(datagram, "FED-REPLY"));
    auto line = read_fed_reply(fields);
    if (!line) return refuse(line.error());
    if (check.binding) {
        if (auto bound = check_fed_reply_binding(fields, *check.binding); !bound)
            return refuse(bound.error());
    }
    auto preimage = pop_fed_reply_preimage(line->reply, check.binding, line->stamp);
    if (!preimage) return refuse(preimage.error());
    if (!verifies(check, *preimage, line->signature)) {
        return refuse(check.binding ? "bad v2 signature" : "bad signature");
    }
    if (check.binding) TRY_DO(check_signature_freshness(line->stamp.timestamp_us, check.now_us));
    return std::move(line->reply);
}

}  // namespace quillomar::protocol

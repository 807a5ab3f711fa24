#include "protocol/relay/federation_request.h"

#include "base/utf8.h"

namespace quillomar::protocol {
namespace {

constexpr std::string_view kRequestTag = "ZQ-RV1-FED-REQUEST-v1";
constexpr std::string_view kRequestV2Tag = "ZQ-RV1-FED-REQUEST-v2";
constexpr std::string_view kAttemptOpenTag = "FED-ATTEMPT-OPEN-v1";
constexpr std::string_view kHomeReplyTag = "ZQ-FED-HOME-REPLY-v1";
constexpr std::string_view kAttachTag = "ZQ-RV1-FED-ATTACH-v1";

constexpr std::size_t kMaxCookieLen = 256;
constexpr std::size_t kMaxRegionLen = 64;

void refuse_too_long(RelayWriter& out, const ZqRv1FedRequest& request) {
    if (request.host_id.size() > kMaxHostIdLen) out.refuse("fed-request host_id too long");
    if (request.cookie.size() > kMaxCookieLen) out.refuse("fed-request cookie too long");
}

}  // namespace

std::expected<Bytes, std::string> encode_zq_rv1_fed_request(const ZqRv1FedRequest& request) {
    RelayWriter out(kRequestTag);
    refuse_too_long(out, request);
    out.u64(request.connection_id).long_text(request.host_id).bytes(request.controller_public_key);
    out.bytes(request.candidate_nonce);
    return out.optional_address(request.client_addr).long_bytes(request.cookie).finish();
}

std::expected<ZqRv1FedRequest, std::string> decode_zq_rv1_fed_request(ByteView datagram) {
    ByteCursor in(datagram);
    ZqRv1FedRequest request;
    in.tag(kRequestTag, "bad fed-request tag", "missing fed-request tag");
    request.connection_id = in.u64("short fed-request cid");
    request.host_id = in.read_bounded_string(kMaxHostIdLen, "bad fed-request host_id");
    request.controller_public_key = in.array<32>("short fed-request controller");
    request.candidate_nonce = in.array<32>("short fed-request nonce");
    request.client_addr = decode_optional_socket_addr(in);
    request.cookie =
        to_bytes(in.long_bytes("fed-request cookie", kMaxCookieLen, "fed-request cookie too long"));
    return in.finish(std::move(request), "trailing fed-request bytes");
}

std::expected<Bytes, std::string> encode_zq_rv1_fed_request_v2(const ZqRv1FedRequestV2& request) {
    RelayWriter out(kRequestV2Tag);
    refuse_too_long(out, request);
    out.u64(request.connection_id).long_text(request.host_id).bytes(request.controller_public_key);
    out.bytes(request.candidate_nonce).bytes(request.request_nonce);
    return out.optional_address(request.client_addr).long_bytes(request.cookie).finish();
}

std::expected<ZqRv1FedRequestV2, std::string> decode_zq_rv1_fed_request_v2(ByteView datagram) {
    ByteCursor in(datagram);
    ZqRv1FedRequestV2 request;
    in.tag(kRequestV2Tag, "bad fed-request-v2 tag");
    request.connection_id = in.u64("short fed-request-v2 cid");
    request.host_id = in.read_bounded_string(kMaxHostIdLen, "bad fed-request-v2 host_id");
    request.controller_public_key = in.array<32>("short fed-request-v2 controller");
    request.candidate_nonce = in.array<32>("short fed-request-v2 candidate_nonce");
    request.request_nonce = in.array<32>("short fed-request-v2 request_nonce");
    request.client_addr = decode_optional_socket_addr(in);
    request.cookie =
        to_bytes(in.long_bytes("fed-request-v2 cookie", kMaxCookieLen, "fed-request-v2 cookie too long"));
    return in.finish(std::move(request), "trailing fed-request-v2 bytes");
}

bool is_fed_request(ByteView datagram) {
    return has_tag(datagram, kRequestTag) || has_tag(datagram, kRequestV2Tag);
}

std::expected<Bytes, std::string> encode_fed_attempt_open_v1(const FedAttemptOpen& open) {
    RelayWriter out(kAttemptOpenTag);
    if (open.host_id.size() > kMaxHostIdLen) out.refuse("attempt-open host_id too long");
    if (open.region.size() > kMaxRegionLen) out.refuse("attempt-open region too long");
    out.u64(open.connection_id).long_text(open.host_id).bytes(open.controller_public_key);
    return out.bytes(open.candidate_nonce).long_text(open.region).optional_address(open.client_addr).finish();
}

std::expected<FedAttemptOpen, std::string> decode_fed_attempt_open_v1(ByteView message) {
    ByteCursor in(message);
    FedAttemptOpen open;
    in.tag(kAttemptOpenTag, "bad attempt-open tag", "missing attempt-open tag");
    open.connection_id = in.u64("short attempt-open cid");
    open.host_id = in.read_bounded_string(kMaxHostIdLen, "bad attempt-open host_id");
    open.controller_public_key = in.array<32>("short attempt-open controller");
    open.candidate_nonce = in.array<32>("short attempt-open nonce");
    open.region = in.read_bounded_string(kMaxRegionLen, "bad attempt-open region");
    open.client_addr = decode_optional_socket_addr(in);
    return in.finish(std::move(open), "trailing attempt-open bytes");
}

std::expected<Bytes, std::string> encode_fed_home_reply_v1(const FedHomeReply& reply) {
    RelayWriter out(kHomeReplyTag);
    if (reply.home_region.size() > kMaxRegionLen) out.refuse("home reply encode");
    out.bytes(reply.challenge).u16(static_cast<std::uint16_t>(reply.home_region.size()));
    out.bytes(bytes_of(reply.home_region)).full_address(reply.home_relay_addr);
    return out.u8(reply.tcp_required ? 1 : 0).finish();
}

std::optional<FedHomeReply> decode_fed_home_reply_v1(ByteView message) {
    ByteCursor in(message);
    FedHomeReply reply;
    in.tag(kHomeReplyTag, ByteCursor::kMalformed);
    reply.challenge = in.array<32>();
    std::size_t region_len = in.u16();
    if (region_len > kMaxRegionLen) return std::nullopt;
    reply.home_region = text_of(in.take(region_len));
    reply.home_relay_addr = decode_socket_addr_full(in);
    reply.tcp_required = in.u8() != 0;
    if (!base::is_utf8(reply.home_region) || !in.finish(true)) return std::nullopt;
    return reply;
}

Bytes encode_zq_rv1_fed_attach(const ZqRv1FedAttach& attach) {
    return RelayWriter(kAttachTag)
        .u64(attach.connection_id)
        .bytes(attach.candidate_nonce)
        .bytes(attach.proof)
        .take();
}

std::expected<ZqRv1FedAttach, std::string> decode_zq_rv1_fed_attach(ByteView payload) {
    ByteCursor in(payload);
    ZqRv1FedAttach attach;
    in.tag(kAttachTag, "bad fed-attach tag");
    attach.connection_id = in.u64("short fed-attach cid");
    attach.candidate_nonce = in.array<32>("short fed-attach nonce");
    attach.proof = in.array<64>("short fed-attach proof");
    return in.finish(attach, "trailing fed-attach bytes");
}

}  // namespace quillomar::protocol

#include "protocol/relay/relay_attach.h"

namespace quillomar::protocol {
namespace {

constexpr std::string_view kTagV1 = "ZQTCP-ATTACH-v1";
constexpr std::string_view kTagV2 = "ZQTCP-ATTACH-v2";
constexpr std::string_view kTagV3 = "ZQTCP-ATTACH-v3";
constexpr std::string_view kRequestTag = "ZQTCP-ATTACH-CHREQ-v1";
constexpr std::string_view kChallengeTag = "ZQTCP-ATTACH-CHALLENGE-v1";

void write_leg(RelayWriter& out, const TcpAttachChallengeRequest& leg) {
    out.u64(leg.connection_id).short_text("tcp attach host_id", leg.host_id);
    out.short_text("tcp attach role", leg.role)
        .short_text("tcp attach region", leg.region)
        .address(leg.relay_addr);
}

void write_attach(RelayWriter& out, const TcpAttach& attach) {
    write_leg(out, attach);
    out.u64(attach.timestamp_us).u64(attach.nonce).bytes(attach.signature);
}

/// Writes the beginning of the data that both signatures of an attach cover.
void write_signed_leg(RelayWriter& out, const TcpAttachChallengeRequest& leg) {
    out.u64(leg.connection_id).long_text(leg.host_id).long_text(leg.role).long_text("tcp");
    out.long_text(leg.region).address(leg.relay_addr);
}

TcpClientAuthorization read_authorization(ByteCursor& in, bool with_challenge) {
    TcpClientAuthorization authorization;
    authorization.controller_public_key = in.array<32>("short tcp attach authz controller_pubkey");
    authorization.candidate_nonce = in.array<32>("short tcp attach authz candidate_nonce");
    authorization.timestamp_us = in.u64("short tcp attach authz timestamp");
    authorization.nonce = in.u64("short tcp attach authz nonce");
    if (with_challenge)
        authorization.challenge_nonce = in.array<32>("short tcp attach authz challenge_nonce");
    authorization.signature = in.array<64>("short tcp attach authz signature");
    return authorization;
}

}  // namespace

std::expected<Bytes, std::string> encode_tcp_attach_chreq_v1(const TcpAttachChallengeRequest& request) {
    RelayWriter out(kRequestTag);
    write_leg(out, request);
    return out.finish();
}

std::expected<TcpAttachChallengeRequest, RelayDecodeError> decode_tcp_attach_chreq_v1(ByteView payload) {
    ByteCursor in(payload);
    TcpAttachChallengeRequest request;
    in.tag(kRequestTag, "bad tcp attach chreq tag");
    request.connection_id = in.u64("short tcp attach chreq cid");
    request.host_id = in.short_text("tcp attach chreq host_id");
    request.role = in.short_text("tcp attach chreq role");
    request.region = in.short_text("tcp attach chreq region");
    request.relay_addr = decode_socket_addr(in);
    return in.finish<RelayDecodeError>(std::move(request), "tcp attach chreq trailing bytes");
}

Bytes encode_tcp_attach_challenge_v1(const TcpAttachChallenge& challenge) {
    return RelayWriter(kChallengeTag).bytes(challenge.challenge_nonce).u64(challenge.timestamp_us).take();
}

std::expected<TcpAttachChallenge, std::string> parse_tcp_attach_challenge_v1(ByteView payload) {
    ByteCursor in(payload);
    TcpAttachChallenge challenge;
    in.tag(kChallengeTag, "bad tcp attach challenge tag");
    challenge.challenge_nonce = in.array<32>("short tcp attach challenge nonce");
    challenge.timestamp_us = in.u64("short tcp attach challenge timestamp");
    return in.finish(challenge, "tcp attach challenge trailing bytes");
}

std::expected<Bytes, std::string> encode_tcp_attach_v1(const TcpAttach& attach) {
    RelayWriter out(kTagV1);
    write_attach(out, attach);
    return out.finish();
}

std::expected<Bytes, std::string> encode_tcp_attach_v3(const TcpAttach& attach) {
    RelayWriter out(kTagV3);
    write_attach(out, attach);
    if (!attach.authorization) return out.u8(0).finish();

    const TcpClientAuthorization& authorization = *attach.authorization;
    if (!authorization.challenge_nonce) return fail("tcp attach v3 authz missing challenge nonce");
    out.u8(1).bytes(authorization.controller_public_key).bytes(authorization.candidate_nonce);
    out.u64(authorization.timestamp_us).u64(authorization.nonce);
    return out.bytes(*authorization.challenge_nonce).bytes(authorization.signature).finish();
}

std::expected<TcpAttach, RelayDecodeError> decode_tcp_attach(ByteView payload) {
    std::string_view tag = has_tag(payload, kTagV3) ? kTagV3 : has_tag(payload, kTagV2) ? kTagV2 : kTagV1;
    ByteCursor in(payload);
    TcpAttach attach;
    in.tag(tag, "bad tcp attach tag");
    attach.connection_id = in.u64("short tcp attach cid");
    attach.host_id = in.short_text("tcp attach host_id");
    attach.role = in.short_text("tcp attach role");
    attach.region = in.short_text("tcp attach region");
    attach.relay_addr = decode_socket_addr(in);
    attach.timestamp_us = in.u64("short tcp attach timestamp");
    attach.nonce = in.u64("short tcp attach nonce");
    attach.signature = in.array<64>("short tcp attach signature");
    if (tag != kTagV1) {
        std::uint8_t flag = in.u8("missing tcp attach authz flag");
        if (flag > 1) in.refuse("bad tcp attach authz flag");
        if (flag == 1) attach.authorization = read_authorization(in, tag == kTagV3);
    }
    return in.finish<RelayDecodeError>(std::move(attach), "tcp attach trailing bytes");
}

Bytes tcp_attach_preimage(const TcpAttachChallengeRequest& leg, std::uint64_t timestamp_us,
                          std::uint64_t nonce) {
    RelayWriter out("ZQ-TCP-ATTACH-signed-v1");
    write_signed_leg(out, leg);
    return out.u64(timestamp_us).u64(nonce).take();
}

Bytes tcp_client_candidate_authz_preimage_v2(const TcpAttachChallengeRequest& leg,
                                             const TcpClientAuthorization& authorization) {
    RelayWriter out("ZQ-TCP-CLIENT-CANDIDATE-AUTHZ-v2");
    write_signed_leg(out, leg);
    out.bytes(authorization.controller_public_key).bytes(authorization.candidate_nonce);
    out.u64(authorization.timestamp_us).u64(authorization.nonce);
    return out.long_bytes(authorization.challenge_nonce.value_or(Nonce32{})).take();
}

}  // namespace quillomar::protocol

#include "protocol/handshake/handshake_records.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/result.h"
#include "protocol/frame.h"

namespace quillomar::protocol {
namespace {

using namespace std::string_view_literals;

constexpr std::string_view kClientHelloTag = "ZQ-CH-v3";
constexpr std::string_view kHelloRetryTag = "ZQ-HR-v2";
constexpr std::string_view kHostHelloTag = "ZQ-HH-v2";
constexpr std::string_view kHostCapabilityTag = "ZQ-HHC1\0"sv;
constexpr std::string_view kClientAuthTag = "ZQ-CA-v2";
constexpr std::string_view kHostAuthTag = "ZQ-HA-v2";
constexpr std::string_view kFinishedTag = "ZQ-FIN-v2";

constexpr std::size_t kClientHelloMinLen = 138;
constexpr std::size_t kHelloRetryHeaderLen = 58;
constexpr std::size_t kHostCapabilityLen = 76;

bool starts_with(ByteView payload, std::string_view tag) { return text_of(payload).starts_with(tag); }

/// Returns true if the payload begins with the tag and the nonce. All tagged messages do.
bool nonce_follows(ByteView payload, std::string_view tag, const CandidateNonce& nonce) {
    if (!starts_with(payload, tag)) return false;
    const ByteView rest = payload.subspan(tag.size());
    return rest.size() >= nonce.size() && std::equal(nonce.begin(), nonce.end(), rest.begin());
}

void put_sized(Bytes& out, ByteView bytes) {
    base::ByteWriter(out).u32(static_cast<std::uint32_t>(bytes.size())).bytes(bytes);
}

/// Returns the beginning of all data that the host signs.
Bytes host_preimage(std::string_view tag, const HostSignatureBinding& binding) {
    Bytes out;
    out.reserve(2048);
    base::ByteWriter(out).text(tag);
    put_sized(out, bytes_of(binding.host_id));
    base::ByteWriter(out).u64(binding.connection_id);
    put_sized(out, binding.candidate_nonce);
    put_sized(out, binding.client_hello);
    return out;
}

}  // namespace

bool ClientHelloV3::is_signed_by(const crypto::Ed25519PublicKey& key) const {
    return crypto::default_suite().ed25519_verify(key, signature_preimage(), signature).has_value();
}

Bytes client_hello_signature_preimage_v3(const CandidateNonce& candidate_nonce,
                                         const crypto::X25519PublicKey& x25519_public, ByteView cookie) {
    Bytes out;
    base::ByteWriter(out)
        .text(kClientHelloTag)
        .bytes(candidate_nonce)
        .bytes(x25519_public)
        .u16(static_cast<std::uint16_t>(cookie.size()))
        .bytes(cookie);
    return out;
}

std::expected<Bytes, std::string> build_client_hello_v3(const CandidateNonce& candidate_nonce,
                                                        const crypto::X25519PublicKey& x25519_public,
                                                        ByteView cookie, const crypto::Signature& signature) {
    if (cookie.size() > ClientHelloV3::kMaxCookieLen) {
        return fail(fmt::format("ClientHelloV3 cookie too long: {}", cookie.size()));
    }
    Bytes out = client_hello_signature_preimage_v3(candidate_nonce, x25519_public, cookie);
    base::ByteWriter(out).bytes(signature);
    return out;
}

std::expected<ClientHelloV3, std::string> parse_client_hello_v3(ByteView payload) {
    if (payload.size() < kClientHelloMinLen) {
        return fail(fmt::format("ClientHelloV3 wrong length: {} bytes", payload.size()));
    }
    if (!starts_with(payload, kClientHelloTag)) return fail(std::string("ClientHelloV3 tag mismatch"));
    base::ByteReader reader(payload.subspan(kClientHelloTag.size()));
    ClientHelloV3 hello;
    hello.candidate_nonce = reader.array<32>();
    hello.x25519_public = reader.array<32>();
    const std::size_t cookie_len = reader.u16();
    if (cookie_len > ClientHelloV3::kMaxCookieLen) {
        return fail(fmt::format("ClientHelloV3 cookie too long: {}", cookie_len));
    }
    if (payload.size() != kClientHelloMinLen + cookie_len) {
        return fail(fmt::format("ClientHelloV3 length/cookie mismatch: {} bytes", payload.size()));
    }
    const ByteView cookie = reader.take(cookie_len);
    hello.cookie.assign(cookie.begin(), cookie.end());
    hello.signature = reader.array<64>();
    hello.message.assign(payload.begin(), payload.end());
    return hello;
}

std::expected<Bytes, std::string> encode_hello_retry_v2(const CandidateNonce& candidate_nonce,
                                                        const RetryNonce& retry_nonce, ByteView cookie) {
    if (cookie.size() < HelloRetryCookie::kMinCookieLen || cookie.size() > HelloRetryCookie::kMaxCookieLen) {
        return fail(fmt::format("retry cookie wrong length: {}", cookie.size()));
    }
    Bytes out;
    base::ByteWriter(out)
        .text(kHelloRetryTag)
        .bytes(candidate_nonce)
        .bytes(retry_nonce)
        .u16(static_cast<std::uint16_t>(cookie.size()))
        .bytes(cookie);
    return out;
}

std::expected<HelloRetryCookie, std::string> parse_hello_retry_cookie(ByteView payload) {
    if (payload.size() < kHelloRetryHeaderLen + HelloRetryCookie::kMinCookieLen) {
        return fail(fmt::format("HelloRetryCookie wrong length: {}", payload.size()));
    }
    if (!starts_with(payload, kHelloRetryTag)) return fail(std::string("HelloRetryCookie tag mismatch"));
    base::ByteReader reader(payload.subspan(kHelloRetryTag.size()));
    HelloRetryCookie retry;
    retry.candidate_nonce = reader.array<32>();
    retry.retry_nonce = reader.array<16>();
    const std::size_t cookie_len = reader.u16();
    if (cookie_len < HelloRetryCookie::kMinCookieLen || cookie_len > HelloRetryCookie::kMaxCookieLen) {
        return fail(fmt::format("HelloRetryCookie cookie wrong length: {}", cookie_len));
    }
    if (reader.remaining() != cookie_len) {
        return fail(fmt::format("HelloRetryCookie length mismatch: {}", payload.size()));
    }
    const ByteView cookie = reader.rest();
    retry.cookie.assign(cookie.begin(), cookie.end());
    return retry;
}

Bytes host_hello_transcript_v2(const HostHelloV2& hello) {
    Bytes out;
    out.reserve(HostHelloV2::kLen + kHostCapabilityLen);
    base::ByteWriter(out)
        .text(kHostHelloTag)
        .bytes(hello.candidate_nonce)
        .bytes(hello.x25519_public)
        .bytes(hello.mlkem_public)
        .bytes(hello.identity)
        .bytes(hello.signature);
    return out;
}

std::expected<HostHelloV2, std::string_view> parse_host_hello_v2(ByteView payload,
                                                                 const CandidateNonce& own_nonce) {
    constexpr std::size_t kKeysEnd = 1256;
    if (!starts_with(payload, kHostHelloTag)) return fail("unsupported_host_hello_version"sv);
    if (payload.size() < kKeysEnd) return fail("HostHello body too short"sv);
    if (!nonce_follows(payload, kHostHelloTag, own_nonce))
        return fail("HostHello candidate_nonce mismatch"sv);
    if (payload.size() < HostHelloV2::kLen) return fail("HostHello missing host identity pubkey/signature"sv);
    base::ByteReader reader(payload.subspan(kHostHelloTag.size()));
    HostHelloV2 hello;
    hello.candidate_nonce = reader.array<32>();
    hello.x25519_public = reader.array<32>();
    hello.mlkem_public = reader.array<crypto::kMlKemPublicKeyLen>();
    hello.identity = reader.array<32>();
    hello.signature = reader.array<64>();
    return hello;
}

bool is_host_hello_of_other_attempt(ByteView payload, const CandidateNonce& own_nonce) {
    return starts_with(payload, kHostHelloTag) && payload.size() >= kHostHelloTag.size() + own_nonce.size() &&
           !nonce_follows(payload, kHostHelloTag, own_nonce);
}

void append_host_capability_v1(Bytes& host_hello, const crypto::Signature& signature) {
    base::ByteWriter(host_hello)
        .text(kHostCapabilityTag)
        .u32(HostCapability::kEncapsulationExpected)
        .bytes(signature);
}

std::optional<HostCapability> parse_host_capability_v1(ByteView host_hello) {
    if (host_hello.size() < kHostCapabilityLen) return std::nullopt;
    const ByteView record = host_hello.last(kHostCapabilityLen);
    if (!starts_with(record, kHostCapabilityTag)) return std::nullopt;
    base::ByteReader reader(record.subspan(kHostCapabilityTag.size()));
    const std::uint32_t flags = reader.u32();
    return HostCapability{flags, reader.array<64>()};
}

Bytes host_hello_signature_preimage_v2(const HostSignatureBinding& binding,
                                       const crypto::X25519PublicKey& x25519_public,
                                       const crypto::MlKemPublicKey& mlkem_public) {
    Bytes out = host_preimage("ZQ-HostHello-bound-v2", binding);
    put_sized(out, x25519_public);
    put_sized(out, mlkem_public);
    return out;
}

Bytes host_capability_preimage_v1(const HostSignatureBinding& binding, std::uint32_t flags) {
    Bytes out = host_preimage("ZQ-HostCap-v1", binding);
    base::ByteWriter(out).u32(flags);
    return out;
}

Bytes host_auth_signature_preimage_v2(const HostSignatureBinding& binding,
                                      const crypto::Hash& transcript_hash) {
    Bytes out = host_preimage("ZQ-HostAuth-bound-v2", binding);
    put_sized(out, transcript_hash);
    return out;
}

Bytes client_auth_signed_part(const crypto::MlKemCiphertext& ciphertext) {
    Bytes out;
    out.reserve(ClientAuthV2::kLen);
    base::ByteWriter(out).text(kClientAuthTag).bytes(ciphertext);
    return out;
}

std::expected<ClientAuthV2, std::string> parse_client_auth_v2(ByteView payload) {
    if (payload.size() != ClientAuthV2::kLen) {
        return fail(fmt::format("ClientAuth body wrong length: {} bytes", payload.size()));
    }
    if (!starts_with(payload, kClientAuthTag)) return fail(std::string("ClientAuth tag mismatch"));
    base::ByteReader reader(payload.subspan(kClientAuthTag.size()));
    ClientAuthV2 auth;
    auth.ciphertext = reader.array<crypto::kMlKemCiphertextLen>();
    auth.signature = reader.array<64>();
    return auth;
}

Bytes client_auth_signature_preimage(ByteView client_auth_signed_part, ByteView client_hello,
                                     ByteView host_hello, ByteView host_x25519_public, ByteView context) {
    Bytes out;
    out.reserve(3072);
    base::ByteWriter(out).text("ZQ-ClientAuth-bound-v1");
    for (ByteView part : {client_auth_signed_part, client_hello, host_hello, host_x25519_public, context}) {
        put_sized(out, part);
    }
    return out;
}

std::array<std::uint8_t, 44> client_auth_context(std::uint64_t connection_id,
                                                 const CandidateNonce& candidate_nonce) {
    std::array<std::uint8_t, 44> context;
    base::put_big_endian(context.data(), connection_id);
    base::put_big_endian(context.data() + 8, Frame::kMarkerV2);
    std::copy(candidate_nonce.begin(), candidate_nonce.end(), context.begin() + 12);
    return context;
}

Bytes host_auth_transcript_v2(const CandidateNonce& candidate_nonce, const crypto::Hash& transcript_hash,
                              const crypto::Signature& signature) {
    Bytes out;
    base::ByteWriter(out).text(kHostAuthTag).bytes(candidate_nonce).bytes(transcript_hash).bytes(signature);
    return out;
}

Bytes encode_finished_v2(const CandidateNonce& candidate_nonce) {
    Bytes out;
    base::ByteWriter(out).text(kFinishedTag).bytes(candidate_nonce);
    return out;
}

bool is_host_auth_v2(ByteView payload, const CandidateNonce& own_nonce) {
    return nonce_follows(payload, kHostAuthTag, own_nonce);
}

bool is_finished_v2(ByteView payload, const CandidateNonce& own_nonce) {
    return payload.size() == kFinishedTag.size() + own_nonce.size() &&
           nonce_follows(payload, kFinishedTag, own_nonce);
}

}  // namespace quillomar::protocol

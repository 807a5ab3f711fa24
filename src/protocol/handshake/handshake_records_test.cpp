#include "protocol/handshake/handshake_records.h"

#include "base/testing/vectors.h"
#include "crypto/identifiers.h"
#include "crypto/mlkem768.h"
#include "protocol/handshake/source_cookie.h"

namespace quillomar::protocol {
namespace {

using testing::Json;

template <std::size_t N>
std::array<std::uint8_t, N> array_of(const Json& hex) {
    const Bytes bytes = testing::vector_bytes(hex);
    EXPECT_EQ(bytes.size(), N);
    std::array<std::uint8_t, N> array{};
    std::copy_n(bytes.begin(), N, array.begin());
    return array;
}

crypto::Secret32 secret_of(const Json& hex) { return crypto::Secret32(array_of<32>(hex)); }

/// Builds all messages of a handshake from these keys and nonces.
std::map<std::string, Bytes> build_handshake(const Json& given, const Json& public_keys) {
    const crypto::CryptoSuite& suite = crypto::default_suite();
    const auto nonce = array_of<32>(given.at("candidate_nonce"));
    const auto retry_nonce = array_of<16>(given.at("retry_nonce"));
    const auto host_key = secret_of(given.at("host_ed25519_seed"));
    const auto controller_key = secret_of(given.at("controller_ed25519_seed"));
    const auto controller_x25519 = array_of<32>(public_keys.at("controller"));
    const auto host_x25519 = array_of<32>(public_keys.at("host"));
    const auto mlkem =
        crypto::mlkem768::keygen(array_of<32>(given.at("mlkem768_d")), array_of<32>(given.at("mlkem768_z")));
    const auto encapsulation =
        crypto::mlkem768::encapsulate(mlkem.public_key, array_of<32>(given.at("mlkem768_m"))).value();
    const auto identity = suite.ed25519_public_from_secret(host_key);
    const std::string host_id = crypto::derive_device_id_hex(identity);
    const std::uint64_t connection_id = crypto::derive_connection_id(host_id).value();
    std::map<std::string, Bytes> built;

    auto client_hello = [&](ByteView cookie) {
        const Bytes preimage = client_hello_signature_preimage_v3(nonce, controller_x25519, cookie);
        return build_client_hello_v3(nonce, controller_x25519, cookie,
                                     suite.ed25519_sign(controller_key, preimage))
            .value();
    };
    built["ClientHello: first, without cookie"] = client_hello({});
    const SourceCookie cookie{
        given.at("cookie_key_id"),
        given.at("cookie_minute"),
        connection_id,
        base::IpAddress::parse(given.at("controller_address").get<std::string>()).value(),
        nonce,
        retry_nonce};
    const Bytes encoded_cookie = cookie.encode(secret_of(given.at("cookie_key")));
    built["Source-address cookie"] = encoded_cookie;
    built["HelloRetryCookie"] = encode_hello_retry_v2(nonce, retry_nonce, encoded_cookie).value();
    const Bytes hello = client_hello(encoded_cookie);
    built["ClientHello: second, with the cookie; the ClientHello of all cases below"] = hello;

    const HostSignatureBinding binding{host_id, connection_id, nonce, hello};
    const Bytes hello_preimage = host_hello_signature_preimage_v2(binding, host_x25519, mlkem.public_key);
    const auto hello_signature = suite.ed25519_sign(host_key, hello_preimage);
    built["HostHello: signature preimage"] = hello_preimage;
    built["HostHello: signature"] = {hello_signature.begin(), hello_signature.end()};
    const Bytes capability = host_capability_preimage_v1(binding, HostCapability::kEncapsulationExpected);
    built["HostHello: capability preimage"] = capability;
    Bytes host_hello =
        host_hello_transcript_v2({nonce, host_x25519, mlkem.public_key, identity, hello_signature});
    append_host_capability_v1(host_hello, suite.ed25519_sign(host_key, capability));
    built["HostHello: capability record"] = {host_hello.end() - 76, host_hello.end()};
    built["HostHello: whole"] = host_hello;

    const Bytes auth = client_auth_signed_part(encapsulation.ciphertext);
    const Bytes auth_preimage = client_auth_signature_preimage(auth, hello, host_hello, host_x25519,
                                                               client_auth_context(connection_id, nonce));
    const auto auth_signature = suite.ed25519_sign(controller_key, auth_preimage);
    built["ClientAuth: signature preimage"] = auth_preimage;
    built["ClientAuth: signature"] = {auth_signature.begin(), auth_signature.end()};

    const auto transcript_hash = array_of<32>(public_keys.at("transcript_hash"));
    const Bytes host_auth_preimage = host_auth_signature_preimage_v2(binding, transcript_hash);
    built["HostAuth: signature preimage"] = host_auth_preimage;
    built["HostAuth"] =
        host_auth_transcript_v2(nonce, transcript_hash, suite.ed25519_sign(host_key, host_auth_preimage));
    built["Finished"] = encode_finished_v2(nonce);
    return built;
}

TEST(HandshakeRecords, EncodingMatchesTheTestVectors) {
    std::map<std::string, Json> vectors;
    for (const Json& vector : testing::load_vectors("vectors/handshake.json"))
        vectors[vector.at("name")] = vector;
    const Json& given = vectors.at("Given: keys, nonces and cookie values of all cases below").at("fields");
    const Json others = {
        {"controller", vectors.at("ClientHello: first, without cookie").at("fields").at("x25519_public")},
        {"host", vectors.at("HostHello: signature preimage").at("fields").at("host_x25519_public")},
        {"transcript_hash", vectors.at("Transcript hash before HostAuth").at("bytes")}};

    for (const auto& [name, bytes] : build_handshake(given, others)) {
        SCOPED_TRACE(name);
        const Json& vector = vectors.at(name);
        if (vector.contains("bytes")) {
            EXPECT_EQ(base::to_hex(bytes), vector.at("bytes").get<std::string>());
        } else {
            EXPECT_EQ(bytes.size(), vector.at("length").get<std::size_t>());
            EXPECT_EQ(base::to_hex(crypto::default_suite().transcript_hash(bytes)),
                      vector.at("sha256").get<std::string>());
        }
    }
}

TEST(HandshakeRecords, RejectTheInvalidTestVectors) {
    std::size_t seen = 0;
    for (const Json& vector : testing::load_vectors("vectors/handshake.json")) {
        const std::string name = vector.at("name");
        if (!vector.contains("error") || name.find("Hello") == std::string::npos) continue;
        SCOPED_TRACE(name);
        ++seen;
        const Bytes bytes = testing::vector_bytes(vector.at("bytes"));
        const std::string error = name.starts_with("ClientHello") ? parse_client_hello_v3(bytes).error()
                                                                  : parse_hello_retry_cookie(bytes).error();
        EXPECT_EQ(error, vector.at("error").get<std::string>());
    }
    EXPECT_EQ(seen, 3u);
}

const CandidateNonce kNonce = {1, 2, 3};
const CandidateNonce kOtherNonce = {4, 5, 6};

TEST(HandshakeRecords, ClientHelloRoundTrips) {
    const crypto::X25519PublicKey key = {7, 8, 9};
    for (std::size_t cookie_len : {0, 128}) {
        const Bytes cookie(cookie_len, 0xCC);
        const Bytes bytes = build_client_hello_v3(kNonce, key, cookie, {0x51}).value();
        const ClientHelloV3 hello = parse_client_hello_v3(bytes).value();
        EXPECT_EQ(hello.candidate_nonce, kNonce);
        EXPECT_EQ(hello.x25519_public, key);
        EXPECT_EQ(hello.cookie, cookie);
        EXPECT_EQ(hello.signature, crypto::Signature{0x51});
        EXPECT_EQ(hello.message, bytes);
        EXPECT_EQ(base::to_hex(hello.signature_preimage()),
                  base::to_hex(client_hello_signature_preimage_v3(kNonce, key, cookie)));
    }
    EXPECT_EQ(build_client_hello_v3(kNonce, key, Bytes(129), {}).error(),
              "ClientHelloV3 cookie too long: 129");
    Bytes long_cookie = build_client_hello_v3(kNonce, key, Bytes(128), {}).value();
    long_cookie[73] = 129;
    long_cookie.push_back(0);
    EXPECT_EQ(parse_client_hello_v3(long_cookie).error(), "ClientHelloV3 cookie too long: 129");
    EXPECT_FALSE(encode_hello_retry_v2(kNonce, {}, Bytes(63)));
    EXPECT_FALSE(encode_hello_retry_v2(kNonce, {}, Bytes(129)));
}

TEST(HandshakeRecords, HostHelloReportsTheFirstError) {
    Bytes bytes = host_hello_transcript_v2({kNonce, {}, {}, {0x1D}, {}});
    EXPECT_EQ(parse_host_hello_v2(bytes, kNonce).value().identity, crypto::Ed25519PublicKey{0x1D});
    EXPECT_EQ(parse_host_hello_v2(bytes, kOtherNonce).error(), "HostHello candidate_nonce mismatch");
    EXPECT_TRUE(is_host_hello_of_other_attempt(bytes, kOtherNonce));
    EXPECT_FALSE(is_host_hello_of_other_attempt(bytes, kNonce));
    const ByteView view(bytes);
    EXPECT_EQ(parse_host_hello_v2(view.first(1351), kNonce).error(),
              "HostHello missing host identity pubkey/signature");
    EXPECT_EQ(parse_host_hello_v2(view.first(1256), kOtherNonce).error(),
              "HostHello candidate_nonce mismatch");
    EXPECT_EQ(parse_host_hello_v2(view.first(1255), kNonce).error(), "HostHello body too short");
    EXPECT_EQ(parse_host_hello_v2(view.first(7), kNonce).error(), "unsupported_host_hello_version");

    EXPECT_FALSE(parse_host_capability_v1(bytes));
    append_host_capability_v1(bytes, {0x51});
    EXPECT_EQ(parse_host_capability_v1(bytes).value().signature, crypto::Signature{0x51});
    bytes[1352 + 7] = '1';
    EXPECT_FALSE(parse_host_capability_v1(bytes)) << "the tag ends with a zero byte";
}

TEST(HandshakeRecords, LastMessagesAreIdentifiedByTheirNonce) {
    Bytes host_auth = host_auth_transcript_v2(kNonce, {}, {});
    EXPECT_TRUE(is_host_auth_v2(host_auth, kNonce));
    EXPECT_TRUE(is_host_auth_v2(ByteView(host_auth).first(40), kNonce));
    EXPECT_FALSE(is_host_auth_v2(ByteView(host_auth).first(39), kNonce));
    EXPECT_FALSE(is_host_auth_v2(host_auth, kOtherNonce));

    Bytes finished = encode_finished_v2(kNonce);
    EXPECT_TRUE(is_finished_v2(finished, kNonce));
    EXPECT_FALSE(is_finished_v2(finished, kOtherNonce));
    finished.push_back(0);
    EXPECT_FALSE(is_finished_v2(finished, kNonce));
}

}  // namespace
}  // namespace quillomar::protocol

/*
 * Checks the encoders, decoders and signature preimages of TCP attaches and admission material
 * against a JSON file of test vectors, then tests limits and corrupt input with messages built by
 * hand. attach_of() and material_of() turn a vector's fields into messages. attach_of() also signs
 * with the vector's secret key, so the expected bytes match only if preimage, signature and
 * encoding all agree. decode_envelope() joins the two decoding steps of an envelope. The vector's
 * name selects the functions under test.
 */
#include "protocol/relay/relay_attach.h"

#include "protocol/relay/admission_material.h"
#include "protocol/testing/relay_vectors.h"

namespace quillomar::protocol {
namespace {

using testing::Json;
using testing::vector_bytes;

// Fills the attach in the order that its signatures need: first the plain fields, then the
// attach's signature, then the authorization with a signature of its own. A preimage is taken from
// the fields as they are at that moment, so a field set after sign() would not be covered.
TcpAttach attach_of(const Json& fields) {
    TcpAttach attach;
    attach.connection_id = fields.at("connection_id");
    attach.host_id = fields.at("host_id");
    attach.role = fields.at("role");
    attach.region = fields.at("region");
    attach.relay_addr = testing::address(fields, "relay_tcp_addr");
    attach.timestamp_us = fields.value("timestamp_us", std::uint64_t{0});
    attach.nonce = fields.value("nonce", std::uint64_t{0});
    // A vector with a host key is signed with it; otherwise the controller key is tried. If the
    // vector has neither, the attach stays unsigned.
    const char* signer = fields.contains("host_secret_key") ? "host_secret_key" : "controller_secret_key";
    if (fields.contains(signer)) {
        attach.signature =
            testing::sign(fields, signer, tcp_attach_preimage(attach, attach.timestamp_us, attach.nonce));
    }
    if (fields.contains("authorization_nonce")) {
        TcpClientAuthorization& authorization = attach.authorization.emplace();
        authorization.controller_public_key = testing::public_key(fields, signer);
        authorization.candidate_nonce = testing::fixed(fields, "candidate_nonce");
        // The authorization repeats the attach's timestamp but has a nonce of its own.
        authorization.timestamp_us = attach.timestamp_us;
        authorization.nonce = fields.at("authorization_nonce");
        authorization.challenge_nonce = Nonce32(testing::fixed(fields, "challenge_nonce"));
        authorization.signature =
            testing::sign(fields, signer, tcp_client_candidate_authz_preimage_v2(attach, authorization));
    }
    return attach;
}

AdmissionMaterial material_of(const Json& fields) {
    // The values go by position, and both signatures have 64 bytes, so swapping them would show
    // only as a mismatch with the vectors.
    return {vector_bytes(fields.at("snapshot")), testing::fixed(fields, "snapshot_signer_key"),
            testing::fixed(fields, "snapshot_signature"), vector_bytes(fields.at("host_binding")),
            testing::fixed(fields, "host_binding_signature")};
}

// Decodes the prelude first, because the body decoder needs its result. Errors of both steps
// become debug text, so a test can compare either with a string. The envelope must have at least
// EnvelopePrelude::kLen bytes.
std::expected<AdmissionMaterial, std::string> decode_envelope(ByteView envelope) {
    auto prelude = decode_envelope_prelude(envelope.first<EnvelopePrelude::kLen>());
    if (!prelude) return fail(base::debug(prelude.error()));
    auto material = decode_envelope_body(*prelude, envelope.subspan(EnvelopePrelude::kLen));
    if (!material) return fail(base::debug(material.error()));
    return *material;
}

TEST(RelayAttach, MatchesTheTestVectors) {
    for (const Json& vector : testing::load_vectors("vectors/relay_attach.json")) {
        std::string name = vector.at("name");
        SCOPED_TRACE(name);
        Bytes bytes = vector_bytes(vector.at("bytes"));
        // The bytes of a vector with an error must be refused. Names with neither of the two
        // prefixes go to decode_tcp_attach(), and the loop moves on before it looks for fields.
        if (vector.contains("error")) {
            if (name.starts_with("ZQTCP-ATTACH-CHREQ")) {
                testing::expect_refused(vector, decode_tcp_attach_chreq_v1(bytes));
            } else if (name.starts_with("ZQTCP-ATTACH-CHALLENGE")) {
                testing::expect_refused(vector, parse_tcp_attach_challenge_v1(bytes));
            } else {
                testing::expect_refused(vector, decode_tcp_attach(bytes));
            }
            continue;
        }
        const Json& fields = vector.at("fields");
        if (name == "ZQTCP-ATTACH-CHREQ-v1") {
            TcpAttachChallengeRequest request = attach_of(fields);
            testing::expect_message(vector, request, encode_tcp_attach_chreq_v1(request).value(),
                                    decode_tcp_attach_chreq_v1(bytes));
        } else if (name == "ZQTCP-ATTACH-CHALLENGE-v1") {
            TcpAttachChallenge challenge{testing::fixed(fields, "challenge_nonce"),
                                         fields.at("timestamp_us")};
            testing::expect_message(vector, challenge, encode_tcp_attach_challenge_v1(challenge),
                                    parse_tcp_attach_challenge_v1(bytes));
        } else if (name == "ZQTCP-ATTACH-v1: host") {
            TcpAttach attach = attach_of(fields);
            testing::expect_message(vector, attach, encode_tcp_attach_v1(attach).value(),
                                    decode_tcp_attach(bytes));
        } else if (name == "ZQTCP-ATTACH-v3: client with authorization") {
            TcpAttach attach = attach_of(fields);
            testing::expect_message(vector, attach, encode_tcp_attach_v3(attach).value(),
                                    decode_tcp_attach(bytes));
        } else if (name.starts_with("ZQ-TCP-CLIENT-CANDIDATE-AUTHZ-v2")) {
            TcpAttach attach = attach_of(fields);
            // A preimage has no decoder, so the bytes are compared directly. The vector must have
            // an authorization_nonce; without it attach_of() leaves the authorization empty.
            EXPECT_EQ(tcp_client_candidate_authz_preimage_v2(attach, *attach.authorization), bytes);
        } else if (name == "Admission material digest") {
            EXPECT_EQ(base::to_hex(admission_material_record(material_of(fields))), base::to_hex(bytes));
        } else if (name == "Admission material push: header") {
            AdmissionMaterialPush push;
            push.host_public_key = testing::public_key(fields, "host_secret_key");
            // The id is derived from the key rather than read from the vector, so the comparison
            // covers the derivation too.
            push.host_id = crypto::derive_device_id_hex(push.host_public_key);
            push.timestamp_us = fields.at("timestamp_us");
            push.nonce = fields.at("nonce");
            push.attach_challenge = testing::fixed(fields, "attach_challenge");
            push.material_digest = testing::fixed(fields, "material_digest");
            // The signature comes last, since its preimage is taken from the fields set above.
            push.signature = testing::sign(fields, "host_secret_key", admission_material_push_preimage(push));
            testing::expect_message(vector, push, encode_admission_material_push(push),
                                    decode_admission_material_push(bytes));
        } else if (name == "Admission material envelope") {
            AdmissionMaterial material = material_of(fields);
            testing::expect_message(vector, material, encode_admission_envelope(material).value(),
                                    decode_envelope(bytes));
        } else {
            // A vector with an unknown name fails the test instead of being skipped.
            ADD_FAILURE() << "no message with this name";
        }
    }
}

TEST(RelayAttach, AcceptsVersion2AndAttachesWithoutAuthorization) {
    TcpAttach attach;
    attach.role = "client";
    Bytes encoded = encode_tcp_attach_v3(attach).value();
    EXPECT_EQ(decode_tcp_attach(encoded), attach);

    // Turns the version 3 message into version 2 by hand. Index 14 is the digit that ends the tag
    // ZQTCP-ATTACH-v3, and the last byte is the flag for the authorization. The 32 + 32 + 8 + 8 +
    // 64 = 144 zero bytes stand for an authorization without a challenge nonce, which version 3
    // would require.
    encoded[14] = '2';
    encoded.back() = 1;
    encoded.resize(encoded.size() + 32 + 32 + 8 + 8 + 64);
    attach.authorization.emplace();
    EXPECT_EQ(decode_tcp_attach(encoded), attach);
}

TEST(RelayAttach, RejectsFieldsTooLongForTheirLengthByte) {
    TcpAttach attach;
    // A length byte holds at most 255, so one more character must make both encoders fail.
    attach.region = std::string(255, 'r');
    EXPECT_TRUE(encode_tcp_attach_v1(attach));
    attach.region += 'r';
    EXPECT_EQ(encode_tcp_attach_v1(attach).error(), "tcp attach region too long");
    EXPECT_EQ(encode_tcp_attach_chreq_v1(attach).error(), "tcp attach region too long");
    // With a valid region again, the missing challenge nonce is the error that remains.
    attach.region.clear();
    attach.authorization.emplace();
    EXPECT_EQ(encode_tcp_attach_v3(attach).error(), "tcp attach v3 authz missing challenge nonce");
}

TEST(AdmissionMaterial, RejectsCorruptEnvelopes) {
    AdmissionMaterial material;
    material.snapshot = {1, 2, 3};
    const Bytes envelope = encode_admission_envelope(material).value();
    struct Case {
        std::size_t at;
        std::uint8_t value;
        const char* error;
    };
    // Each case changes one byte, and the numbers in the errors follow from it. A first byte of 0
    // leaves 0x005D0001 = 6094849 as the discriminator. A 1 at index 9 adds 65536 to the body
    // length of 199, which gives 65735. The last change is found by the checksum.
    static constexpr Case kCases[] = {{0, 0, "UnknownDiscriminator(6094849)"},
                                      {5, 2, "UnsupportedVersion(2)"},
                                      {15, 4, "BadFieldCount(4)"},
                                      {9, 1, "BodyTooLarge(65735)"},
                                      {30, 9, "CrcMismatch"}};
    for (const Case& one : kCases) {
        Bytes spoiled = envelope;
        spoiled[one.at] = one.value;
        EXPECT_EQ(decode_envelope(spoiled).error(), one.error);
    }
    // The envelope is stricter than a version 4 registration, which takes bindings of up to 8192
    // bytes.
    material.host_binding.resize(2049);
    EXPECT_EQ(base::debug(encode_admission_envelope(material).error()), "FieldTooLarge");
}

TEST(AdmissionMaterial, IsAcknowledgedWithOneByte) {
    AdmissionMaterialAck ack{{7}, true};
    Bytes encoded = encode_admission_material_ack(ack);
    EXPECT_EQ(encoded.size(), 58u);
    EXPECT_EQ(parse_admission_material_ack(encoded), ack);
    // The last byte is the flag, and 2 is neither true nor false.
    encoded.back() = 2;
    EXPECT_EQ(parse_admission_material_ack(encoded).error(), RegistrationV5Error::Malformed);
    // The flag is still 2 here, so NotV5 shows that the tag is checked first.
    encoded.front() = 'X';
    EXPECT_EQ(parse_admission_material_ack(encoded).error(), RegistrationV5Error::NotV5);
}

}  // namespace
}  // namespace quillomar::protocol

#include "canonical/cbor_decoder.h"
#include "canonical/cbor_encoder.h"
#include "canonical/public_key.h"
#include "canonical/signed_message.h"
#include "canonical/testing/documents.h"

namespace quillomar::canonical {
namespace {

using enum ZqCborError;
using testing::Json;

/// Encodes the value that a test vector describes.
Bytes encode(const std::string& subject, const Json& fields) {
    if (subject == "CanonicalCbor") return encode_canonical(testing::document_of(fields.at("value"))).value();
    if (subject == "SignedMessage") {
        return signed_message(fields.at("domain").get<std::string>(), testing::hex_bytes(fields.at("body")));
    }
    EXPECT_EQ(subject, "CanonicalPublicKey");
    crypto::CanonicalPublicKey key =
        canonical_pubkey_bytes(kEd25519Algorithm, testing::hex_bytes(fields.at("key"))).value();
    return to_bytes(key);
}

std::string refusal(const std::string& subject, ByteView bytes) {
    if (subject == "CanonicalPublicKey") return base::debug(validate_canonical_pubkey(bytes).error());
    return base::debug(decode_canonical_limited(bytes).error());
}

TEST(Cbor, MatchesTheTestVectors) {
    for (const Json& vector : testing::load_vectors("vectors/canonical_cbor.json")) {
        SCOPED_TRACE(vector.at("name").get<std::string>());
        std::string subject = testing::subject_of(vector);
        Bytes bytes = testing::vector_bytes(vector.at("bytes"));
        if (vector.contains("error")) {
            EXPECT_EQ(refusal(subject, bytes), vector.at("error").get<std::string>());
            continue;
        }
        EXPECT_EQ(base::to_hex(encode(subject, vector.at("fields"))), base::to_hex(bytes));
        if (subject == "CanonicalCbor") {
            EXPECT_EQ(encode_canonical(decode_canonical_limited(bytes).value()), bytes);
        }
    }
}

TEST(Cbor, EncoderRejectsDuplicateKeysAtAnyDepth) {
    ZqCborValue twins = ZqCborValue::Map{{"a", 1u}, {"b", 2u}, {"a", 3u}};
    EXPECT_EQ(encode_canonical(ZqCborValue::Array{twins}).error(), DuplicateMapKey);
    ZqCborValue text_and_bytes = ZqCborValue::Map{{"a", 1u}, {Bytes{'a'}, 2u}};
    EXPECT_EQ(base::to_hex(encode_canonical(text_and_bytes).value()), "a2416102616101");
}

TEST(Cbor, DecoderAcceptsOnlyCanonicalEncoding) {
    struct Case {
        const char* bytes;
        ZqCborError error;
    };
    for (const Case& c : std::initializer_list<Case>{
             {"", WrongType},
             {"1817", NonShortestEncoding},
             {"1a0000ffff", NonShortestEncoding},
             {"1b00000000ffffffff", NonShortestEncoding},
             {"1b00000001", WrongType},
             {"20", NegativeWhereUintRequired},
             {"3f", IndefiniteLength},
             {"5f", IndefiniteLength},
             {"ff", IndefiniteLength},
             {"1c", FloatOrSimpleForbidden},
             {"f6", NullOptionalField},
             {"f7", FloatOrSimpleForbidden},
             {"f90000", FloatOrSimpleForbidden},
             {"62c328", InvalidUtf8},
             {"636161", WrongType},
             {"5bffffffffffffffff", StringLengthLimitExceeded},
             {"b841", MapEntryLimitExceeded},
             {"9bffffffffffffffff", ArrayEntryLimitExceeded},
             {"a26161016161f6", DuplicateMapKey},  // the key is checked before its value
         }) {
        EXPECT_EQ(decode_canonical_limited(*base::from_hex(c.bytes)), std::unexpected(c.error)) << c.bytes;
    }
}

TEST(Cbor, DecoderEnforcesLimits) {
    auto nested = [](std::size_t levels) {
        Bytes bytes(levels, 0x81);
        bytes.back() = 0x80;
        return bytes;
    };
    EXPECT_TRUE(decode_canonical_limited(nested(17)));
    EXPECT_EQ(decode_canonical_limited(nested(18)).error(), DepthLimitExceeded);
    EXPECT_EQ(decode_canonical_limited(nested(65536)).error(), DepthLimitExceeded);
    EXPECT_EQ(decode_canonical_limited(nested(65537)).error(), BodyTooLarge);

    std::string text(16384, 'x');
    EXPECT_TRUE(decode_canonical_limited(encode_canonical(text).value()));
    text += 'x';
    EXPECT_EQ(decode_canonical_limited(encode_canonical(text).value()).error(), StringLengthLimitExceeded);
}

TEST(CanonicalPublicKey, AcceptsOnlyValidPoints) {
    struct Case {
        const char* key;
        ZqCborError error;
    };
    for (const Case& c : std::initializer_list<Case>{
             {"0100000000000000000000000000000000000000000000000000000000000000", SmallOrderEd25519Point},
             {"26e8958fc2b227b045c3f489f2ef98f0d5dfac05d3c63339b13802886d53fc05", SmallOrderEd25519Point},
             {"ffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffff", NonCanonicalEd25519Point},
             {"0200000000000000000000000000000000000000000000000000000000000000", NonCanonicalEd25519Point},
             {"03a107bff3ce10be1d70dd18e74bc09967e4d6309ba50d5f1ddc8664125531", InvalidPubkeyEncoding},
         }) {
        EXPECT_EQ(canonical_pubkey_bytes(kEd25519Algorithm, *base::from_hex(c.key)), std::unexpected(c.error))
            << c.key;
    }
}

}  // namespace
}  // namespace quillomar::canonical

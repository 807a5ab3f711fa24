#include "protocol/handshake/enveloped_handshake.h"

#include <gtest/gtest.h>

namespace quillomar::protocol::enveloped {
namespace {

/// Sizes of the variable-length fields of a ClientHello.
struct Sizes {
    std::uint16_t suites = 1;
    std::uint16_t aeads = 1;
    std::uint16_t pop_id = 0;
    std::uint16_t proof = 32;
};

Bytes client_hello_body(Sizes sizes, std::uint8_t reserved = 0) {
    Bytes body;
    base::ByteWriter writer(body);
    auto sized = [&](std::uint16_t length) { writer.u16(length).bytes(Bytes(length, 0xAB)); };
    writer.u8(1).u8(2).u8(3).u8(reserved).bytes(Bytes(32, 0xC0));
    writer.u16(sizes.suites).bytes(Bytes(2 * sizes.suites, 0x11));
    writer.u16(sizes.aeads).bytes(Bytes(2 * sizes.aeads, 0x22));
    sized(sizes.pop_id);
    writer.u64(5);
    sized(128);
    writer.bytes(Bytes(64));
    sized(64);
    writer.bytes(Bytes(32, 0x25));
    sized(0);
    sized(sizes.proof);
    return body;
}

Bytes in_envelope(std::uint8_t type, const Bytes& body) {
    Bytes message;
    base::ByteWriter(message).u8(type).u8(0).u16(static_cast<std::uint16_t>(body.size())).bytes(body);
    return message;
}

std::string error_of(const Bytes& message) {
    const auto decoded = HandshakeMessage::decode(message);
    return decoded ? "" : base::debug(decoded.error());
}

TEST(EnvelopedHandshake, ReadsAClientHello) {
    const auto message =
        HandshakeMessage::decode(in_envelope(1, client_hello_body({64, 16, 64, 128}))).value();
    const auto& hello = std::get<ClientHello>(message.record);
    EXPECT_EQ(hello.frame_version, 3);
    EXPECT_EQ(hello.controller_nonce[31], 0xC0);
    EXPECT_EQ(hello.suite_ids, std::vector<std::uint16_t>(64, 0x1111));
    EXPECT_EQ(hello.aead_ids, std::vector<std::uint16_t>(16, 0x2222));
    EXPECT_EQ(hello.pop_trust_epoch, 5u);
    EXPECT_EQ(hello.controller_x25519_pub[0], 0x25);
    EXPECT_EQ(hello.token_binding_proof.size(), 128u);
}

TEST(EnvelopedHandshake, ReportsTheFirstError) {
    const Bytes hello = client_hello_body({});
    const Bytes host_auth(66);
    Bytes reserved_envelope = in_envelope(6, {});
    reserved_envelope[1] = 1;
    reserved_envelope[3] = 9;
    Bytes wrong_length = in_envelope(6, {});
    wrong_length[3] = 9;
    const std::pair<Bytes, const char*> cases[] = {
        {Bytes(3), R"(Truncated { needed: 4, available: 3, field: "envelope" })"},
        {reserved_envelope, "ReservedNonZero(1)"},
        {wrong_length, "LengthMismatch { declared: 9, actual: 0 }"},
        {in_envelope(6, {}), "UnknownMessageType(6)"},
        {in_envelope(1, {1, 2, 3}), R"(Truncated { needed: 1, available: 0, field: "reserved3" })"},
        {in_envelope(1, {1, 2, 3, 4}), "ReservedNonZero(4)"},
        {in_envelope(1, {1, 2, 3, 0, 5}),
         R"(Truncated { needed: 32, available: 1, field: "controller_nonce" })"},
        {in_envelope(1, client_hello_body({.suites = 0})),
         R"(OutOfRange { field: "suite_count", value: 0, max: 64 })"},
        {in_envelope(1, client_hello_body({.suites = 65})),
         R"(OutOfRange { field: "suite_count", value: 65, max: 64 })"},
        {in_envelope(1, client_hello_body({.pop_id = 65})),
         R"(OutOfRange { field: "pop_id", value: 65, max: 64 })"},
        {in_envelope(1, client_hello_body({.proof = 31})),
         R"(BelowMinimum { field: "token_binding_proof", reason: "below v1 minimum" })"},
        {in_envelope(2, Bytes(37)), R"(Truncated { needed: 32, available: 31, field: "host_nonce" })"},
        {in_envelope(3, Bytes(1089)),
         R"(Truncated { needed: 64, available: 1, field: "controller_device_sig" })"},
        {in_envelope(4, Bytes(67)), "TrailingBytes { count: 1 }"},
        {in_envelope(5, Bytes(47)), R"(Truncated { needed: 48, available: 47, field: "aead_body" })"},
        {in_envelope(5, Bytes(49)), "TrailingBytes { count: 1 }"},
    };
    for (const auto& [message, error] : cases) EXPECT_EQ(error_of(message), error);
    EXPECT_EQ(error_of(in_envelope(1, hello)), "");
    EXPECT_EQ(error_of(in_envelope(4, host_auth)), "");
}

}  // namespace
}  // namespace quillomar::protocol::enveloped

#pragma once

#include "base/testing/vectors.h"
#include "crypto/identifiers.h"
#include "crypto/suite.h"
#include "protocol/relay/peer_record.h"
#include "protocol/relay/relay_errors.h"
#include "protocol/relay/relay_fields.h"

/// Functions that read the fields of the test vectors for relay messages.
namespace quillomar::testing {

/// A byte string that converts to an array of the same size.
struct Fixed {
    Bytes bytes;

    template <std::size_t N>
    operator std::array<std::uint8_t, N>() const {
        EXPECT_EQ(bytes.size(), N);
        return base::ByteReader(bytes).array<N>();
    }
};
inline Fixed fixed(const Json& fields, const char* name) { return {vector_bytes(fields.at(name))}; }

inline crypto::Secret32 secret(const Json& fields, const char* name) {
    std::array<std::uint8_t, 32> bytes = fixed(fields, name);
    return crypto::Secret32(bytes);
}
inline crypto::Ed25519PublicKey public_key(const Json& fields, const char* name) {
    return crypto::default_suite().ed25519_public_from_secret(secret(fields, name));
}
inline crypto::Signature sign(const Json& fields, const char* name, ByteView message) {
    return crypto::default_suite().ed25519_sign(secret(fields, name), message);
}

inline base::SocketAddress address(const Json& fields, const char* name) {
    return base::SocketAddress::parse(fields.at(name).get<std::string>()).value();
}
inline std::optional<base::SocketAddress> optional_address(const Json& fields, const char* name) {
    return fields.contains(name) ? std::optional(address(fields, name)) : std::nullopt;
}

/// Returns the host's record. The vectors use different names for its region and its generation.
inline protocol::PeerRecord unsigned_peer_record(const Json& fields, const char* region,
                                                 const char* generation) {
    protocol::PeerRecord record;
    record.host_public_key = public_key(fields, "host_secret_key");
    record.peer_id = protocol::peer_id_of(
        *crypto::derive_connection_id(crypto::derive_device_id_hex(record.host_public_key)));
    record.pop_region = fields.at(region);
    record.relay_addr = address(fields, "relay_addr");
    record.generation = fields.at(generation);
    return record;
}

inline std::string error_text(const std::string& error) { return error; }
inline std::string error_text(const protocol::RelayDecodeError& error) { return error.detail; }
inline std::string error_text(protocol::RegistrationV5Error error) { return base::debug(error); }

/// Checks that a message is encoded to the vector's bytes and decoded to the original message.
template <typename Message, typename Decoded>
void expect_message(const Json& vector, const Message& message, const Bytes& encoded,
                    const Decoded& decoded) {
    EXPECT_EQ(base::to_hex(encoded), vector.at("bytes").get<std::string>());
    ASSERT_TRUE(decoded) << error_text(decoded.error());
    EXPECT_EQ(*decoded, message);
}

template <typename Decoded>
void expect_refused(const Json& vector, const Decoded& decoded) {
    ASSERT_FALSE(decoded);
    EXPECT_EQ(error_text(decoded.error()), vector.at("error").get<std::string>());
}

}  // namespace quillomar::testing

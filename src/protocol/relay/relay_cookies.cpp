/*
 * Computes three kinds of address cookies, each as an HMAC of a message that starts with its own
 * label, so that a cookie of one kind doesn't pass for another even under the same key. Each
 * message contains the source address, which ties the cookie to it. A verifier must repeat the
 * call with exactly the same inputs.
 */
#include "protocol/relay/relay_cookies.h"

#include <fmt/format.h>

#include "base/hex.h"

namespace quillomar::protocol {
namespace {

/// Returns the HMAC-SHA-256, which is HKDF's first step with the salt as the key.
crypto::Secret32 hmac(const crypto::Secret32& key, ByteView message) {
    return crypto::default_suite().hkdf_extract(key.view(), message);
}

}  // namespace

std::string source_cookie(const crypto::Secret32& signing_key, const base::SocketAddress& source,
                          std::string_view host_id) {
    const std::string text =
        fmt::format("quillomar-pop-source-cookie-v2\nsource={}\nhost_id={}\n", source.text(), host_id);
    return base::to_hex(hmac(signing_key, bytes_of(text)).view().first<16>());
}

RegistrationCookie rendezvous_cookie(const crypto::Secret32& cookie_key, const base::SocketAddress& source,
                                     const crypto::Ed25519PublicKey& host_public_key, std::uint64_t minute) {
    RelayWriter message("ZQ-RDV-COOKIE-v1");
    // Unmapping gives an IPv4 peer the same cookie when its address arrives as an IPv4-mapped IPv6
    // address. For IPv4 the message has 16 + 7 + 32 + 8 = 63 bytes.
    message.address({source.ip.unmapped(), source.port}).bytes(host_public_key).u64(minute);
    return base::ByteReader(hmac(cookie_key, message.take()).view()).array<16>();
}

std::array<std::uint8_t, 32> fed_entry_cookie(const crypto::Secret32& federation_secret,
                                              std::uint64_t connection_id,
                                              const crypto::Ed25519PublicKey& controller_public_key,
                                              const base::SocketAddress& source) {
    RelayWriter message("ZQ-FED-ENTRY-COOKIE-v1");
    // The address isn't unmapped here, and an IPv6 scope takes part, so another scope gives
    // another cookie.
    message.u64(connection_id).bytes(controller_public_key).full_address(source);
    return base::ByteReader(hmac(federation_secret, message.take()).view()).array<32>();
}

}  // namespace quillomar::protocol

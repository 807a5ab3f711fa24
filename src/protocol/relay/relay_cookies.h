#pragma once

#include "crypto/suite.h"
#include "protocol/relay/relay_registration.h"

/// Cookies with which peers prove their addresses to a relay. The relay doesn't store them; it computes a
/// cookie again to verify it. Compare cookies in constant time.
namespace quillomar::protocol {

/// Returns the cookie for a controller that requests the address of a host: 32 hexadecimal digits.
std::string source_cookie(const crypto::Secret32& signing_key, const base::SocketAddress& source,
                          std::string_view host_id);

/// Returns the cookie for a host that registers. It is valid for one minute; `minute` is the Unix time in
/// minutes.
RegistrationCookie rendezvous_cookie(const crypto::Secret32& cookie_key, const base::SocketAddress& source,
                                     const crypto::Ed25519PublicKey& host_public_key, std::uint64_t minute);

/// Returns the cookie for a controller that requests a host in another region.
std::array<std::uint8_t, 32> fed_entry_cookie(const crypto::Secret32& federation_secret,
                                              std::uint64_t connection_id,
                                              const crypto::Ed25519PublicKey& controller_public_key,
                                              const base::SocketAddress& source);

}  // namespace quillomar::protocol

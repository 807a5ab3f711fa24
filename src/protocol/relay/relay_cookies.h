#pragma once

#include "crypto/suite.h"
#include "protocol/relay/relay_registration.h"

/// The cookies with which a relay makes its peers prove their addresses. It keeps none of them: it computes a
/// cookie again when it comes back. Compare them in constant time.
namespace quillomar::protocol {

/// For controllers that look for a host: 32 hexadecimal digits.
std::string source_cookie(const crypto::Secret32& signing_key, const base::SocketAddress& source,
                          std::string_view host_id);

/// For hosts that register, good for one minute (the Unix time in minutes).
RegistrationCookie rendezvous_cookie(const crypto::Secret32& cookie_key, const base::SocketAddress& source,
                                     const crypto::Ed25519PublicKey& host_public_key, std::uint64_t minute);

/// For controllers that look for a host of another region.
std::array<std::uint8_t, 32> fed_entry_cookie(const crypto::Secret32& federation_secret,
                                              std::uint64_t connection_id,
                                              const crypto::Ed25519PublicKey& controller_public_key,
                                              const base::SocketAddress& source);

}  // namespace quillomar::protocol

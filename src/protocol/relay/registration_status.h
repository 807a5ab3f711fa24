#pragma once

#include "protocol/relay/relay_registration.h"

namespace quillomar::protocol {

enum class RegStatusCode : std::uint8_t {
    RendezvousOk = 1,
    MaterialRequired = 2,
    AdmissionDenied = 3,
    CookieRequired = 4
};

/// The relay's signed answer to a registration of version 5.
struct RegStatus {
    std::uint64_t connection_id = 0;
    std::string region;
    RegStatusCode status = RegStatusCode::RendezvousOk;
    /// Accompanies CookieRequired. The parser doesn't check this.
    std::optional<RegistrationCookie> cookie;
    std::uint64_t timestamp_us = 0;
    std::uint64_t nonce = 0;  ///< nonce of the registration
    crypto::Signature signature{};
    DEBUG_FIELDS(RegStatus, connection_id, region, status, cookie, timestamp_us, nonce, signature)
};
Bytes regstatus_bound_preimage_v1(const RegStatus& status);
Bytes encode_regstatus_v1(const RegStatus& status);
/// Returns NotV5 if the payload isn't a registration status.
std::expected<RegStatus, RegistrationV5Error> parse_regstatus_v1(ByteView payload);

}  // namespace quillomar::protocol

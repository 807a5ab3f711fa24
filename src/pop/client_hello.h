#pragma once

#include <optional>

#include "protocol/handshake/handshake_records.h"

namespace quillomar::pop {

/// The nonce by which a controller's ClientHello names its attempt, in the current version or the one before;
/// nothing when the payload is no ClientHello. The relay knows no more of it: it can't check the signature.
std::optional<protocol::CandidateNonce> client_hello_nonce(ByteView payload);

}  // namespace quillomar::pop

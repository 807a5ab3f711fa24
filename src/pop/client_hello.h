#pragma once

#include <optional>

#include "protocol/handshake/handshake_records.h"

namespace quillomar::pop {

/// Returns the nonce that identifies the attempt in a controller's ClientHello, of the current or the
/// previous version. Returns std::nullopt for other payloads. The relay can't verify the signature.
std::optional<protocol::CandidateNonce> client_hello_nonce(ByteView payload);

}  // namespace quillomar::pop

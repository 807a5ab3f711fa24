#pragma once

#include "base/bytes.h"
#include "base/result.h"
#include "canonical/cbor_error.h"

namespace quillomar::canonical {

/// Names of accounts, keys and decisions: not empty, and free of the bytes that separate them elsewhere.
Outcome<ZqCborError> validate_identifier(std::string_view text);

/// True for the hexadecimal name that a host's key gives it: 32 digits in lower case.
bool is_derived_host_id(std::string_view text);

/// The byte string that names an account's scope: a tag, a namespace and an identifier in it.
Outcome<ZqCborError> validate_scope(ByteView scope);

}  // namespace quillomar::canonical

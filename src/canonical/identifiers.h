#pragma once

#include "base/bytes.h"
#include "base/result.h"
#include "canonical/cbor_error.h"

namespace quillomar::canonical {

/// Checks the name of an account, key or decision: it must not be empty, nor contain bytes that serve as
/// separators elsewhere.
Outcome<ZqCborError> validate_identifier(std::string_view text);

/// Returns true for an id derived from a host's key: 32 lower-case hexadecimal digits.
bool is_derived_host_id(std::string_view text);

/// Checks the byte string that identifies an account's scope: a tag, a namespace and an identifier in it.
Outcome<ZqCborError> validate_scope(ByteView scope);

}  // namespace quillomar::canonical

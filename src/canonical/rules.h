#pragma once

#include <string>

#include "canonical/schema.h"

/// The rules that schemas consist of. If a rule has an `error` parameter, it returns this error for a
/// violation, a missing field and a field of another type.
namespace quillomar::canonical::rules {

using Names = std::vector<std::string_view>;

/// Requires all `required` keys, and allows no others than these and the optional ones.
Rule keys(const Names& required, const Names& optional = {});

// Types
Rule numbers(const Names& names);  ///< otherwise MissingRequiredField
Rule kinds(const Names& names);    ///< the types that the fields' names imply, otherwise WrongType
Outcome<ZqCborError> check_kind(std::string_view name, const ZqCborValue& value);

// Strings
Rule one_of(std::string_view name, const Names& values, ZqCborError error);
Rule non_empty_text(std::string_view name);
Rule identifier(std::string_view name);
Rule derived_host_id(std::string_view name);

// Byte strings. Rules that end in _if_bytes accept anything that isn't a byte string.
Rule public_key(std::string_view name);
Rule public_key_if_bytes(std::string_view name);
Rule scope(std::string_view name);
Rule digest(std::string_view name, ZqCborError error_if_not_bytes = ZqCborError::WrongType);
Rule digest_if_bytes(std::string_view name);

// Numbers
Rule in_range(std::string_view name, std::uint64_t min, std::uint64_t max, ZqCborError error);
Rule below(std::string_view lesser, std::string_view greater, ZqCborError error);
Rule not_below(std::string_view name, std::string_view floor, ZqCborError error);
/// Requires a number from 1 to the number of items in the array.
Rule quorum(std::string_view name, std::string_view array, ZqCborError error);

// Arrays
Rule sorted_unique_digests(std::string_view name);
/// Requires that the items of the array, if it exists, are maps, and that their members with this name and
/// type are unique.
template <typename Kind>
Rule unique_members(std::string_view array, std::string_view member);

}  // namespace quillomar::canonical::rules

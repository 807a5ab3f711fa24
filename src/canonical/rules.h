#pragma once

#include <string>

#include "canonical/schema.h"

/// The rules that schemas are written in. Where a rule takes an error, it is the one for a broken rule and
/// for an absent field or one of another kind alike.
namespace quillomar::canonical::rules {

using Names = std::vector<std::string_view>;

/// The document has all the required keys, and no others than these and the optional ones.
Rule keys(const Names& required, const Names& optional = {});

// Kinds.
Rule numbers(const Names& names);  ///< or MissingRequiredField
Rule kinds(const Names& names);    ///< the kinds that the names call for, or WrongType
Outcome<ZqCborError> check_kind(std::string_view name, const ZqCborValue& value);

// Texts.
Rule one_of(std::string_view name, const Names& values, ZqCborError error);
Rule non_empty_text(std::string_view name);
Rule identifier(std::string_view name);
Rule derived_host_id(std::string_view name);

// Byte strings. A rule that ends in _if_bytes passes everything that isn't a byte string.
Rule public_key(std::string_view name);
Rule public_key_if_bytes(std::string_view name);
Rule scope(std::string_view name);
Rule digest(std::string_view name, ZqCborError unless_bytes = ZqCborError::WrongType);
Rule digest_if_bytes(std::string_view name);

// Numbers.
Rule in_range(std::string_view name, std::uint64_t least, std::uint64_t most, ZqCborError error);
Rule below(std::string_view lesser, std::string_view greater, ZqCborError error);
Rule not_below(std::string_view name, std::string_view floor, ZqCborError error);
/// From 1 to the number of items in the array.
Rule quorum(std::string_view name, std::string_view array, ZqCborError error);

// Arrays.
Rule sorted_unique_digests(std::string_view name);
/// Where the array is there, its items are maps, and their members of this name and kind all differ.
template <typename Kind>
Rule unique_members(std::string_view array, std::string_view member);

}  // namespace quillomar::canonical::rules

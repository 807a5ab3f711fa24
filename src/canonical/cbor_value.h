#pragma once

#include <concepts>
#include <string>
#include <variant>
#include <vector>

#include "base/bytes.h"

namespace quillomar::canonical {

/// A value in a signed document: an unsigned number, a bool, a byte string, a string, an array or a map.
///
/// Values convert implicitly, and maps list their entries in any order:
///
///     ZqCborValue body = ZqCborValue::Map{{"epoch", epoch}, {"controller_pubkeys", keys}};
struct ZqCborValue {
    struct Entry;
    using Array = std::vector<ZqCborValue>;
    using Map = std::vector<Entry>;

    template <std::unsigned_integral Number>
    ZqCborValue(Number number);  ///< bool is stored as bool
    ZqCborValue(Array items);
    ZqCborValue(Map entries);
    /// The string must be valid UTF-8.
    template <typename Text>
        requires std::convertible_to<const Text&, std::string_view>
    ZqCborValue(const Text& text);
    template <typename ByteString>
        requires std::convertible_to<const ByteString&, ByteView>
    ZqCborValue(const ByteString& bytes);

    /// Returns the content if it has this type, otherwise nullptr. `Kind` is std::uint64_t, bool, Bytes,
    /// std::string, Array or Map.
    template <typename Kind>
    const Kind* as() const {
        return std::get_if<Kind>(&content);
    }

    bool operator==(const ZqCborValue&) const;

    std::variant<std::uint64_t, bool, Bytes, std::string, Array, Map> content;
};

struct ZqCborValue::Entry {
    ZqCborValue key;
    ZqCborValue value;
    bool operator==(const Entry&) const = default;
};

template <std::unsigned_integral Number>
ZqCborValue::ZqCborValue(Number number)
    : content(std::conditional_t<std::same_as<Number, bool>, bool, std::uint64_t>{number}) {}
inline ZqCborValue::ZqCborValue(Array items) : content(std::move(items)) {}
inline ZqCborValue::ZqCborValue(Map entries) : content(std::move(entries)) {}

template <typename Text>
    requires std::convertible_to<const Text&, std::string_view>
ZqCborValue::ZqCborValue(const Text& text) : content(std::string(std::string_view(text))) {}

template <typename ByteString>
    requires std::convertible_to<const ByteString&, ByteView>
ZqCborValue::ZqCborValue(const ByteString& bytes)
    : content(Bytes(ByteView(bytes).begin(), ByteView(bytes).end())) {}

inline bool ZqCborValue::operator==(const ZqCborValue& other) const { return content == other.content; }

}  // namespace quillomar::canonical

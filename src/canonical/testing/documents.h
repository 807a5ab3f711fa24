#pragma once

#include "base/testing/vectors.h"
#include "canonical/cbor_value.h"

/// Documents written as JSON. Byte strings are strings that begin with "hex:".
namespace quillomar::testing {

inline Bytes hex_bytes(const Json& text) { return base::from_hex(text.get<std::string>().substr(4)).value(); }

template <std::size_t N>
std::array<std::uint8_t, N> hex_array(const Json& text) {
    Bytes bytes = hex_bytes(text);
    EXPECT_EQ(bytes.size(), N);
    std::array<std::uint8_t, N> array{};
    std::copy_n(bytes.begin(), std::min(N, bytes.size()), array.begin());
    return array;
}

inline canonical::ZqCborValue document_of(const Json& json) {
    using canonical::ZqCborValue;
    if (json.is_boolean()) return json.get<bool>();
    if (json.is_number()) return json.get<std::uint64_t>();
    if (json.is_array()) {
        ZqCborValue::Array items;
        for (const Json& item : json) items.push_back(document_of(item));
        return items;
    }
    if (json.is_object()) {
        ZqCborValue::Map entries;
        for (const auto& [key, value] : json.items()) entries.push_back({key, document_of(value)});
        return entries;
    }
    auto text = json.get<std::string>();
    if (text.starts_with("hex:")) return hex_bytes(json);
    return text;
}

/// Returns the type of object that a vector describes: its name up to the colon.
inline std::string subject_of(const Json& vector) {
    auto name = vector.at("name").get<std::string>();
    return name.substr(0, name.find(':'));
}

}  // namespace quillomar::testing

#pragma once

#include "base/bytes.h"
#include "base/json_record.h"
#include "base/utf8.h"

/// A binary format for programs that share the same records. Numbers are little-endian, without padding. A
/// bool is one byte. A string or list is its length in 32 bits, followed by its items. An optional value is a
/// byte, 0 or 1, followed by the value if it exists. An enumerator is its number in 32 bits. Records
/// (JSON_RECORD) and tuples are their fields in order.
namespace quillomar::base {

/// Appends the value to a vector of bytes.
template <typename Buffer, typename T>
void pack(Buffer& out, const T& value);

/// Reads a value. Returns false if the next bytes don't encode one.
template <typename T>
bool unpack(ByteReader& in, T& value);

/// Appends a description of the type. Two types have the same description only if their encodings are
/// compatible.
template <typename T>
void describe(std::string& out);

namespace packed_detail {

using debug_detail::IsSpecialisation;

template <typename Integer, typename Buffer>
void put(Buffer& out, Integer value) {
    for (std::size_t i = 0; i < sizeof(Integer); ++i) {
        out.push_back(static_cast<std::uint8_t>(static_cast<std::uint64_t>(value) >> (8 * i)));
    }
}
template <typename Integer>
Integer get(ByteReader& in) {
    const ByteView bytes = in.take(sizeof(Integer));
    std::uint64_t value = 0;
    for (std::size_t i = 0; i < bytes.size(); ++i) value |= std::uint64_t{bytes[i]} << (8 * i);
    return static_cast<Integer>(value);
}

template <typename T>
concept Tuple = IsSpecialisation<T, std::tuple>::value;
template <typename T>
concept List = IsSpecialisation<T, std::vector>::value || std::is_same_v<T, std::string>;

template <List T>
bool unpack_list(ByteReader& in, T& list) {
    const auto length = get<std::uint32_t>(in);
    if (length > in.remaining()) return false;  // each item takes a byte at least
    if constexpr (sizeof(typename T::value_type) == 1) {
        const ByteView bytes = in.take(length);
        list.assign(bytes.begin(), bytes.end());
        return !std::is_same_v<T, std::string> || is_utf8(bytes);
    } else {
        list.clear();
        for (std::uint32_t i = 0; i < length; ++i) {
            if (!unpack(in, list.emplace_back())) return false;
        }
        return true;
    }
}

}  // namespace packed_detail

template <typename Buffer, typename T>
void pack(Buffer& out, const T& value) {
    using namespace packed_detail;
    if constexpr (IsSpecialisation<T, std::optional>::value) {
        put(out, std::uint8_t{value.has_value()});
        if (value) pack(out, *value);
    } else if constexpr (List<T>) {
        put(out, static_cast<std::uint32_t>(value.size()));
        for (const auto& item : value) pack(out, item);
    } else if constexpr (std::is_same_v<T, double>) {
        put(out, std::bit_cast<std::uint64_t>(value));
    } else if constexpr (std::is_enum_v<T>) {
        put(out, static_cast<std::int32_t>(value));
    } else if constexpr (std::is_integral_v<T>) {
        put(out, value);
    } else if constexpr (Tuple<T>) {
        std::apply([&](const auto&... element) { (pack(out, element), ...); }, value);
    } else {
        std::apply([&](const auto&... field) { (pack(out, field.value), ...); }, value.json_fields());
    }
}

template <typename T>
bool unpack(ByteReader& in, T& value) {
    using namespace packed_detail;
    if constexpr (IsSpecialisation<T, std::optional>::value) {
        bool present = false;
        if (!unpack(in, present)) return false;
        value.reset();
        return !present || unpack(in, value.emplace());
    } else if constexpr (List<T>) {
        return unpack_list(in, value);
    } else if constexpr (std::is_same_v<T, bool>) {
        const std::uint8_t byte = in.u8();
        value = byte == 1;
        return in.ok() && byte <= 1;
    } else if constexpr (std::is_same_v<T, double>) {
        value = std::bit_cast<double>(get<std::uint64_t>(in));
        return in.ok();
    } else if constexpr (std::is_enum_v<T>) {
        value = static_cast<T>(get<std::int32_t>(in));
        return in.ok() && !json_text_of(value).empty();
    } else if constexpr (std::is_integral_v<T>) {
        value = get<T>(in);
        return in.ok();
    } else if constexpr (Tuple<T>) {
        return std::apply([&](auto&... element) { return (unpack(in, element) && ...); }, value);
    } else {
        return std::apply([&](auto&&... field) { return (unpack(in, field.value) && ...); },
                          value.json_fields());
    }
}

template <typename T>
void describe(std::string& out) {
    using namespace packed_detail;
    if constexpr (std::is_void_v<T>) {
        out += "nothing";
    } else if constexpr (IsSpecialisation<T, std::optional>::value) {
        out += '?';
        describe<typename T::value_type>(out);
    } else if constexpr (std::is_same_v<T, std::string>) {
        out += "text";
    } else if constexpr (List<T>) {
        out += '*';
        describe<typename T::value_type>(out);
    } else if constexpr (std::is_same_v<T, bool>) {
        out += "bool";
    } else if constexpr (std::is_same_v<T, double>) {
        out += "f64";
    } else if constexpr (std::is_enum_v<T>) {
        for (auto [text, value] : json_texts(T())) out.append(text).append("|");
    } else if constexpr (std::is_integral_v<T>) {
        out += json_detail::integer_type<T>();
    } else if constexpr (Tuple<T>) {
        [&]<typename... Elements>(std::type_identity<std::tuple<Elements...>>) {
            ((describe<Elements>(out), out += ' '), ...);
        }(std::type_identity<T>());
    } else {
        out.append(T::json_name).append("(");
        std::size_t i = 0;
        const auto describe_field = [&]<typename Field>(const json_field::Field<Field>&) {
            out.append(listed_name(T::json_field_names, i++)).append(":");
            describe<Field>(out);
            out += ' ';
        };
        std::apply([&](const auto&... field) { (describe_field(field), ...); }, T().json_fields());
        out += ')';
    }
}

}  // namespace quillomar::base

#pragma once

#include <array>
#include <chrono>
#include <concepts>
#include <cstdint>
#include <expected>
#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <tuple>
#include <type_traits>
#include <variant>
#include <vector>

#include "base/enumerators.h"

/// The debug form of values in log messages: `BadLength { expected: 16, actual: 15 }`, `Some(5)`.
///
/// A type lists its fields once, which also makes it comparable:
///
///     struct BadLength {
///         std::size_t expected;
///         std::size_t actual;
///         DEBUG_FIELDS(BadLength, expected, actual)
///     };
///     struct UnknownChannel {
///         std::uint8_t channel;
///         DEBUG_PAYLOAD(UnknownChannel, channel)  // UnknownChannel(5)
///     };
///     struct TruncatedPayload {
///         DEBUG_NAME(TruncatedPayload)
///     };
///
/// The debug form of an enumerator is its name. The debug form of a std::variant is that of its current
/// alternative, so an error type is a variant of such structs. A type can define its own form with a member
/// `std::string debug_form() const`.
#define DEBUG_FIELDS(name, ...)                                         \
    static constexpr std::string_view debug_name = #name;               \
    static constexpr std::string_view debug_field_names = #__VA_ARGS__; \
    auto debug_fields() const { return std::tie(__VA_ARGS__); }         \
    bool operator==(const name&) const = default;
#define DEBUG_PAYLOAD(name, ...)                                 \
    static constexpr std::string_view debug_name = #name;        \
    auto debug_payload() const { return std::tie(__VA_ARGS__); } \
    bool operator==(const name&) const = default;
#define DEBUG_NAME(name)                                  \
    static constexpr std::string_view debug_name = #name; \
    bool operator==(const name&) const = default;

namespace quillomar::base {

/// Returns the name with this index from a comma-separated list, as created by the preprocessor.
std::string_view listed_name(std::string_view names, std::size_t index);

/// Returns the string in double quotes, with escaped control characters and non-printable characters.
std::string debug_text(std::string_view text);

/// Escapes control characters in a string from a peer, for log messages that show it without quotes.
std::string printable(std::string_view text);

/// Builds a debug form, on one line or, if `pretty` is set, with one line per part.
class DebugWriter {
 public:
    explicit DebugWriter(bool pretty) : pretty_(pretty) {}

    void text(std::string_view text) { out_ += text; }
    /// Opens a group with `{`, `(` or `[`. Call part() before each part in it.
    void open(std::string_view bracket);
    void part();
    void close(std::string_view bracket);
    std::string take() { return std::move(out_); }

 private:
    void new_line();

    struct Group {
        bool empty = true;
        bool spaced = false;
    };
    std::string out_;
    std::vector<Group> groups_;
    bool pretty_;
};

template <typename T>
void write_debug(DebugWriter& writer, const T& value);

namespace debug_detail {

template <typename T>
struct IsDuration : std::false_type {};
template <typename Rep, typename Period>
struct IsDuration<std::chrono::duration<Rep, Period>> : std::true_type {};

template <typename T, template <typename...> typename Template>
struct IsSpecialisation : std::false_type {};
template <template <typename...> typename Template, typename... Args>
struct IsSpecialisation<Template<Args...>, Template> : std::true_type {};

std::string number(double value);
std::string duration(std::chrono::nanoseconds value);

template <typename Tuple>
void write_parts(DebugWriter& writer, const Tuple& parts, std::string_view names) {
    std::size_t index = 0;
    auto write_one = [&](const auto& part) {
        writer.part();
        if (!names.empty()) {
            writer.text(listed_name(names, index++));
            writer.text(": ");
        }
        write_debug(writer, part);
    };
    std::apply([&](const auto&... part) { (write_one(part), ...); }, parts);
}

template <typename T>
void write_wrapped(DebugWriter& writer, std::string_view name, const T& value) {
    writer.text(name);
    writer.open("(");
    writer.part();
    write_debug(writer, value);
    writer.close(")");
}

}  // namespace debug_detail

template <typename T>
void write_debug(DebugWriter& writer, const T& value) {
    using namespace debug_detail;
    if constexpr (requires {
                      { value.debug_form() } -> std::convertible_to<std::string>;
                  }) {
        writer.text(value.debug_form());
    } else if constexpr (requires { value.debug_fields(); }) {
        writer.text(T::debug_name);
        writer.text(" ");
        writer.open("{");
        write_parts(writer, value.debug_fields(), T::debug_field_names);
        writer.close("}");
    } else if constexpr (requires { value.debug_payload(); }) {
        writer.text(T::debug_name);
        writer.open("(");
        write_parts(writer, value.debug_payload(), {});
        writer.close(")");
    } else if constexpr (requires {
                             { T::debug_name } -> std::convertible_to<std::string_view>;
                         }) {
        writer.text(T::debug_name);
    } else if constexpr (std::is_enum_v<T>) {
        const std::string_view name = enumerator_name(value);
        writer.text(name.empty() ? "?" : name);
    } else if constexpr (std::is_same_v<T, bool>) {
        writer.text(value ? "true" : "false");
    } else if constexpr (std::is_integral_v<T>) {
        writer.text(std::to_string(value));
    } else if constexpr (std::is_floating_point_v<T>) {
        writer.text(number(value));
    } else if constexpr (std::is_same_v<T, std::filesystem::path>) {
        writer.text(debug_text(value.string()));
    } else if constexpr (std::is_convertible_v<T, std::string_view>) {
        writer.text(debug_text(value));
    } else if constexpr (IsDuration<T>::value) {
        writer.text(duration(std::chrono::duration_cast<std::chrono::nanoseconds>(value)));
    } else if constexpr (std::is_same_v<T, std::monostate>) {
        writer.text("()");
    } else if constexpr (IsSpecialisation<T, std::variant>::value) {
        std::visit([&](const auto& alternative) { write_debug(writer, alternative); }, value);
    } else if constexpr (IsSpecialisation<T, std::optional>::value) {
        value ? write_wrapped(writer, "Some", *value) : writer.text("None");
    } else if constexpr (IsSpecialisation<T, std::expected>::value) {
        if (!value) {
            write_wrapped(writer, "Err", value.error());
        } else if constexpr (std::is_void_v<typename T::value_type>) {
            write_wrapped(writer, "Ok", std::monostate{});
        } else {
            write_wrapped(writer, "Ok", *value);
        }
    } else if constexpr (IsSpecialisation<T, std::tuple>::value || IsSpecialisation<T, std::pair>::value) {
        writer.open("(");
        write_parts(writer, value, {});
        writer.close(")");
    } else {
        static_assert(requires { value.begin(); }, "give the type its debug form");
        writer.open("[");
        for (const auto& item : value) {
            writer.part();
            write_debug(writer, item);
        }
        writer.close("]");
    }
}

/// Returns the debug form on one line.
template <typename T>
std::string debug(const T& value) {
    DebugWriter writer(false);
    write_debug(writer, value);
    return writer.take();
}

/// Returns the debug form with one line per field or item.
template <typename T>
std::string debug_pretty(const T& value) {
    DebugWriter writer(true);
    write_debug(writer, value);
    return writer.take();
}

}  // namespace quillomar::base

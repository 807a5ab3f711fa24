#pragma once

#include <array>
#include <cstddef>
#include <optional>
#include <string_view>
#include <type_traits>
#include <utility>

/// The names of enumerators. There are no lists of them that could be incomplete: the compiler knows the
/// names, and puts them into the signature of a template.
namespace quillomar::base {
namespace enumerators_detail {

/// Returns a string that ends with the values, such as "= {Axis::Vertical, (Axis)2}]". Numbers without an
/// enumerator appear as casts.
template <auto... values>
constexpr const char* signature() {
    return __PRETTY_FUNCTION__;
}

/// Returns the names for the numbers from 0 to `count` - 1. Uses pointers, because compilers run the
/// functions of std::string_view at half the speed.
template <typename Enum, std::size_t count>
constexpr std::array<std::string_view, count> find_names() {
    const std::string_view values = []<std::size_t... numbers>(std::index_sequence<numbers...>) {
        return signature<static_cast<Enum>(numbers)...>();
    }(std::make_index_sequence<count>());
    std::array<std::string_view, count> names;
    const char* end = values.data() + values.size() - 2;  // before the brackets
    for (std::size_t number = count; number-- > 0;) {
        const char* start = end;
        while (start[-1] != ':' && start[-1] != ')') --start;
        if (*start > '9') names[number] = std::string_view(start, end);
        while (number > 0 && *start != ',') --start;
        end = start;
    }
    return names;
}

}  // namespace enumerators_detail

/// The names by number, up to the last enumerator. They are empty for numbers without an enumerator.
template <typename Enum>
constexpr auto kEnumeratorNames = [] {
    constexpr std::size_t used = [] {
        const auto names = enumerators_detail::find_names<Enum, 256>();
        std::size_t end = names.size();
        while (names[end - 1].empty()) --end;
        return end;
    }();
    return enumerators_detail::find_names<Enum, used>();
}();

/// Returns the name, or an empty string if the value isn't an enumerator. An enumeration with numbers above
/// 255 needs an overload of this function.
template <typename Enum>
constexpr std::string_view enumerator_name(Enum value) {
    const auto& names = kEnumeratorNames<Enum>;
    const auto number = static_cast<std::size_t>(value);
    return number < names.size() ? names[number] : std::string_view();
}

/// Returns the enumerator with this number, for example from the network, or std::nullopt if there is none.
template <typename Enum>
constexpr std::optional<Enum> enumerator(std::underlying_type_t<Enum> number) {
    const auto value = static_cast<Enum>(number);
    return enumerator_name(value).empty() ? std::nullopt : std::optional(value);
}

}  // namespace quillomar::base

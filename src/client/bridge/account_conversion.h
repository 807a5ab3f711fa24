#pragma once

#include "base/record_fields.h"
#include "client/account/registration_records.h"
#include "client/bridge/account_records.h"

/// Converts the client library's account records to those of the user interface (from_core()) and back
/// (into_core()). Both have fields with the same names, but the user interface uses simpler types: times and
/// most enumerations are strings. Fields are matched by the lists in JSON_RECORD, so a missing field is a
/// compile error.
namespace quillomar::client::bridge {

template <typename Record>
Record from_core(const auto& record);
Role from_core(client::Role role);
TotpLoginState from_core(client::TotpLoginState state);
DeviceStatus from_core(client::DeviceStatus status);

/// Converts a record back. Fields that the user interface doesn't have remain empty.
template <typename Record>
Record into_core(const auto& record);
client::Role into_core(Role role);

namespace conversion_detail {

template <typename Record>
constexpr std::size_t kFields = std::tuple_size_v<decltype(std::declval<Record&>().json_fields())>;

/// Returns the position of the record's field with this name, or kFields if there is none.
template <typename Record>
constexpr std::size_t field_index(std::string_view name) {
    std::size_t index = 0;
    while (index < kFields<Record> && base::field_name(Record::json_field_names, index) != name) ++index;
    return index;
}

/// Calls `copy` with each field of `record` and the field of `other` that has the same name.
template <typename Record, typename Other, typename Copy>
void match_fields(Record& record, Other& other, Copy copy) {
    const auto fields = record.json_fields();
    const auto others = other.json_fields();
    const auto match = [&]<std::size_t kIndex>(std::integral_constant<std::size_t, kIndex>) {
        constexpr std::size_t kOtherIndex =
            field_index<Other>(base::field_name(Record::json_field_names, kIndex));
        static_assert(kOtherIndex < kFields<Other>, "the other record has no field of this name");
        copy(std::get<kIndex>(fields).value, std::get<kOtherIndex>(others).value);
    };
    [&]<std::size_t... kIndexes>(std::index_sequence<kIndexes...>) {
        (match(std::integral_constant<std::size_t, kIndexes>()), ...);
    }(std::make_index_sequence<kFields<Record>>());
}

template <typename From, typename To>
void copy_from_core(const From& from, To& to) {
    if constexpr (std::is_same_v<From, To>) {
        to = from;
    } else if constexpr (requires { from.has_value(); }) {
        if (from) copy_from_core(*from, to.emplace());
    } else if constexpr (std::is_same_v<From, base::UtcTime>) {
        to = base::to_rfc3339(from);
    } else if constexpr (std::is_enum_v<From> && std::is_enum_v<To>) {
        to = from_core(from);
    } else if constexpr (std::is_enum_v<From>) {
        to = base::json_text_of(from);
    } else {
        to = from_core<To>(from);
    }
}

template <typename From, typename To>
void copy_into_core(const From& from, To& to) {
    if constexpr (std::is_same_v<From, To>) {
        to = from;
    } else if constexpr (std::is_enum_v<From>) {
        to = into_core(from);
    } else if (from) {  // name of an enumerator
        to = base::json_value_of<typename To::value_type>(*from);
    }
}

}  // namespace conversion_detail

template <typename Record>
Record from_core(const auto& record) {
    Record result{};
    conversion_detail::match_fields(
        result, record, [](auto& to, const auto& from) { conversion_detail::copy_from_core(from, to); });
    return result;
}

template <typename Record>
Record into_core(const auto& record) {
    Record result{};
    conversion_detail::match_fields(
        record, result, [](const auto& from, auto& to) { conversion_detail::copy_into_core(from, to); });
    return result;
}

}  // namespace quillomar::client::bridge

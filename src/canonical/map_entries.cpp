/*
 * Looks up the fields of a decoded map by name. as_map_entries makes sure that the keys are text
 * before it hands out a view, and field relies on this when it dereferences them. The view only
 * points to the map and must not outlive it.
 */
#include "canonical/map_entries.h"

#include "base/result.h"

namespace quillomar::canonical {
namespace {

template <typename Kind>
std::optional<Kind> copy_of(const Kind* value) {
    return value ? std::optional(*value) : std::nullopt;
}

}  // namespace

// A linear search that returns the first match; the pointer leads into the map itself.
const ZqCborValue* MapEntries::field(std::string_view name) const {
    for (const ZqCborValue::Entry& entry : *entries_) {
        if (*entry.key.as<std::string>() == name) return &entry.value;
    }
    return nullptr;
}

std::optional<std::uint64_t> MapEntries::uint_field(std::string_view name) const {
    return copy_of(field_as<std::uint64_t>(name));
}

std::optional<bool> MapEntries::bool_field(std::string_view name) const {
    return copy_of(field_as<bool>(name));
}

std::expected<MapEntries, ZqCborError> as_map_entries(const ZqCborValue& value) {
    const auto* entries = value.as<ZqCborValue::Map>();
    if (!entries) return fail(ZqCborError::WrongType);
    for (const ZqCborValue::Entry& entry : *entries) {
        if (!entry.key.as<std::string>()) return fail(ZqCborError::NonTextSchemaKey);
    }
    return MapEntries(*entries);
}

}  // namespace quillomar::canonical

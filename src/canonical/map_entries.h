#pragma once

#include <expected>
#include <optional>

#include "canonical/cbor_error.h"
#include "canonical/cbor_value.h"

namespace quillomar::canonical {

/// A view of a document's fields: a map whose keys are all strings.
///
/// The typed getters return std::nullopt or nullptr if the field is missing or has another type.
class MapEntries {
 public:
    const ZqCborValue* field(std::string_view name) const;
    std::optional<std::uint64_t> uint_field(std::string_view name) const;
    std::optional<bool> bool_field(std::string_view name) const;
    const std::string* text_field(std::string_view name) const { return field_as<std::string>(name); }
    const Bytes* bytes_field(std::string_view name) const { return field_as<Bytes>(name); }
    const ZqCborValue::Array* array_field(std::string_view name) const {
        return field_as<ZqCborValue::Array>(name);
    }

    const ZqCborValue::Map& all() const { return *entries_; }

 private:
    friend std::expected<MapEntries, ZqCborError> as_map_entries(const ZqCborValue& value);
    explicit MapEntries(const ZqCborValue::Map& entries) : entries_(&entries) {}

    template <typename Kind>
    const Kind* field_as(std::string_view name) const {
        const ZqCborValue* value = field(name);
        return value ? value->as<Kind>() : nullptr;
    }

    const ZqCborValue::Map* entries_;
};

/// Returns WrongType for a value that isn't a map, and NonTextSchemaKey for a key that isn't a string.
std::expected<MapEntries, ZqCborError> as_map_entries(const ZqCborValue& value);

}  // namespace quillomar::canonical

#pragma once

#include <expected>
#include <optional>

#include "canonical/cbor_error.h"
#include "canonical/cbor_value.h"

namespace quillomar::canonical {

/// The fields of a document: a map whose keys are all text, looked at without a copy.
///
/// The readers by kind give nothing when the field is absent or of another kind.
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

/// WrongType for a value that isn't a map, NonTextSchemaKey for a key that isn't text.
std::expected<MapEntries, ZqCborError> as_map_entries(const ZqCborValue& value);

}  // namespace quillomar::canonical

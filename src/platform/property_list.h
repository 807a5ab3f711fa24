#pragma once

#include <expected>
#include <map>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace quillomar::platform {

/// A value of an XML property list. Numbers and dates are stored as strings.
struct PropertyList {
    using Array = std::vector<PropertyList>;
    using Dictionary = std::map<std::string, PropertyList>;
    std::variant<std::string, bool, Array, Dictionary> content;

    /// Parses a property list. The error contains the position.
    static std::expected<PropertyList, std::string> read(std::string_view xml);

    /// Returns the value for a key of a dictionary, or nullptr if there is none.
    const PropertyList* find(const std::string& key) const {
        const auto* dictionary = std::get_if<Dictionary>(&content);
        const auto found = dictionary ? dictionary->find(key) : Dictionary::const_iterator();
        return dictionary && found != dictionary->end() ? &found->second : nullptr;
    }
    /// Like find(), but returns nullptr if the value has another type.
    template <typename Content>
    const Content* find(const std::string& key) const {
        const PropertyList* value = find(key);
        return value ? std::get_if<Content>(&value->content) : nullptr;
    }
};

}  // namespace quillomar::platform

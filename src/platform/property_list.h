#pragma once

#include <expected>
#include <map>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace quillomar::platform {

/// A value of an XML property list. Numbers and dates are the texts that stand there.
struct PropertyList {
    using Array = std::vector<PropertyList>;
    using Dictionary = std::map<std::string, PropertyList>;
    std::variant<std::string, bool, Array, Dictionary> content;

    /// The error names the place.
    static std::expected<PropertyList, std::string> read(std::string_view xml);

    /// What stands under a key of a dictionary, if it is there.
    const PropertyList* find(const std::string& key) const {
        const auto* dictionary = std::get_if<Dictionary>(&content);
        const auto found = dictionary ? dictionary->find(key) : Dictionary::const_iterator();
        return dictionary && found != dictionary->end() ? &found->second : nullptr;
    }
    /// The same, if it is of this kind.
    template <typename Content>
    const Content* find(const std::string& key) const {
        const PropertyList* value = find(key);
        return value ? std::get_if<Content>(&value->content) : nullptr;
    }
};

}  // namespace quillomar::platform

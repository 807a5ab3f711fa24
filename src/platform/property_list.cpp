#include "platform/property_list.h"

#include "base/result.h"
#include "base/strings.h"

namespace quillomar::platform {
namespace {

constexpr int kMaxLevels = 32;

class Reader {
 public:
    explicit Reader(std::string_view xml) : xml_(xml) {}

    std::expected<PropertyList, std::string> document() {
        TRY(const std::string_view root, next_tag());
        if (!root.starts_with("plist")) return fault("no property list");
        TRY(const std::string_view first, next_tag());
        return value(first, kMaxLevels);
    }

 private:
    std::unexpected<std::string> fault(std::string_view what) const {
        return fail(std::string(what) + " at byte " + std::to_string(at_));
    }

    /// Returns the text between the next "<" and ">". Skips declarations and comments.
    std::expected<std::string_view, std::string> next_tag() {
        while (true) {
            const std::size_t begin = xml_.find('<', at_);
            if (begin == std::string_view::npos) return fault("a tag is missing");
            if (!base::trim(xml_.substr(at_, begin - at_)).empty()) return fault("text outside of a value");
            const bool comment = xml_.substr(begin).starts_with("<!--");
            const std::string_view closing = comment ? "-->" : ">";
            const std::size_t end = xml_.find(closing, begin);
            if (end == std::string_view::npos) return fault("a tag has no end");
            at_ = end + closing.size();
            if (!comment && xml_[begin + 1] != '?' && xml_[begin + 1] != '!') {
                return xml_.substr(begin + 1, end - begin - 1);
            }
        }
    }

    std::expected<PropertyList, std::string> value(std::string_view tag, int levels) {
        if (levels == 0) return fault("too many levels");
        if (tag == "true/" || tag == "false/") return PropertyList{tag == "true/"};
        if (tag == "dict") return dictionary(levels);
        if (tag == "array") return array(levels);
        if (tag == "dict/") return PropertyList{PropertyList::Dictionary()};
        if (tag == "array/") return PropertyList{PropertyList::Array()};
        if (tag.ends_with("/")) return PropertyList{std::string()};
        TRY(std::string content, text(tag));
        return PropertyList{std::move(content)};
    }

    std::expected<PropertyList, std::string> dictionary(int levels) {
        PropertyList::Dictionary members;
        while (true) {
            TRY(const std::string_view tag, next_tag());
            if (tag == "/dict") return PropertyList{std::move(members)};
            if (tag != "key") return fault("a key is missing");
            TRY(std::string key, text(tag));
            TRY(const std::string_view member, next_tag());
            TRY(members[std::move(key)], value(member, levels - 1));
        }
    }

    std::expected<PropertyList, std::string> array(int levels) {
        PropertyList::Array items;
        while (true) {
            TRY(const std::string_view tag, next_tag());
            if (tag == "/array") return PropertyList{std::move(items)};
            TRY(items.emplace_back(), value(tag, levels - 1));
        }
    }

    /// Reads the rest of an element that contains only text.
    std::expected<std::string, std::string> text(std::string_view tag) {
        constexpr std::pair<std::string_view, char> kEntities[] = {
            {"&quot;", '"'}, {"&amp;", '&'}, {"&apos;", '\''}, {"&lt;", '<'}, {"&gt;", '>'}};
        std::string content;
        while (at_ < xml_.size() && xml_[at_] != '<') {
            const std::string_view rest = xml_.substr(at_);
            char character = rest.front();
            std::size_t length = 1;
            for (const auto& [entity, meaning] : kEntities) {
                if (!rest.starts_with(entity)) continue;
                character = meaning;
                length = entity.size();
            }
            if (character == '&' && length == 1) return fault("an unknown entity");
            content += character;
            at_ += length;
        }
        const std::string closing = "</" + std::string(tag) + ">";
        if (!xml_.substr(at_).starts_with(closing)) return fault("</" + std::string(tag) + "> is missing");
        at_ += closing.size();
        return content;
    }

    const std::string_view xml_;
    std::size_t at_ = 0;
};

}  // namespace

std::expected<PropertyList, std::string> PropertyList::read(std::string_view xml) {
    return Reader(xml).document();
}

}  // namespace quillomar::platform

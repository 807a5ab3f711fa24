#pragma once

#include "base/json_record.h"

namespace quillomar::base {

/// What read_json() gives, of a part of a document that has been read already. The error is a few words.
template <typename Value>
std::expected<Value, std::string> read_part(const JsonValue& part) {
    Value value{};
    if (auto read = json_detail::read(part, value); !read) return fail(std::move(read.error().what));
    return value;
}

}  // namespace quillomar::base

#pragma once

#include "base/json_record.h"

namespace quillomar::base {

/// Like read_json(), but for a part of a document that is parsed already. The error is a short message.
template <typename Value>
std::expected<Value, std::string> read_part(const JsonValue& part) {
    Value value{};
    if (auto read = json_detail::read(part, value); !read) return fail(std::move(read.error().what));
    return value;
}

}  // namespace quillomar::base

#pragma once

#include "base/json_record.h"

namespace quillomar::base {

/// Calls `visit` with the name and the value of each field that a JSON_RECORD lists, in their order. The
/// fields are called as in the code.
template <typename Record, typename Visit>
void each_field(Record& record, Visit&& visit) {
    std::size_t i = 0;
    const auto visit_next = [&](auto& field) {
        visit(listed_name(Record::json_field_names, i++), field.value);
    };
    std::apply([&](auto&&... field) { (visit_next(field), ...); }, record.json_fields());
}

}  // namespace quillomar::base

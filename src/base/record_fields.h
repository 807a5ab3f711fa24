#pragma once

#include "base/json_record.h"

namespace quillomar::base {

/// Returns the name of a field in the code, by its index in the list of a JSON_RECORD: `id` for
/// `also(camel(id), "userId")`.
constexpr std::string_view field_name(std::string_view list, std::size_t index) {
    int open = 0;
    std::size_t begin = 0, end = list.size();
    for (std::size_t at = 0; at < list.size() && end == list.size(); ++at) {
        if (list[at] == '(') ++open;
        if (list[at] == ')') --open;
        if (list[at] != ',' || open != 0) continue;
        index-- == 0 ? end = at : begin = at + 1;
    }
    const std::string_view item = list.substr(begin, end - begin);
    // in the innermost parentheses
    const std::size_t first = item.find_first_not_of(' ', item.rfind('(') + 1);
    return item.substr(first, item.find_first_of(",) ", first) - first);
}

/// Calls `visit` with the name and the value of each field of a JSON_RECORD, in order. The names are those in
/// the code.
template <typename Record, typename Visit>
void each_field(Record& record, Visit&& visit) {
    std::size_t i = 0;
    const auto visit_next = [&](auto& field) {
        visit(listed_name(Record::json_field_names, i++), field.value);
    };
    std::apply([&](auto&&... field) { (visit_next(field), ...); }, record.json_fields());
}

}  // namespace quillomar::base

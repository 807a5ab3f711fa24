#include "app/core/common/connect_diagnostics.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include "app/core/common/json_members.h"

namespace quillomar::app {

using base::JsonValue;

constexpr std::size_t kMaxTraceEntries = 40;

std::optional<std::vector<DiagnosticsEntry>> diagnostics_since(std::string_view snapshot,
                                                               std::uint64_t since_us) {
    const auto document = base::parse_json(snapshot);
    const auto* const list = document ? as<JsonValue::List>(*document) : nullptr;
    if (!list) return std::nullopt;
    std::vector<DiagnosticsEntry> entries;
    for (const JsonValue& each : *list) {
        const auto* const object = as<JsonValue::Object>(each);
        const auto* const time = object ? as<std::uint64_t>(member(*object, "timestamp_us")) : nullptr;
        if (!time || *time < since_us) continue;
        DiagnosticsEntry& entry =
            entries.emplace_back(*time, text_member(*object, "step"), text_member(*object, "event"));
        const auto* const fields = as<JsonValue::List>(member(*object, "fields"));
        for (const JsonValue& field : fields ? *fields : JsonValue::List()) {
            const auto* const pair = as<JsonValue::Object>(field);
            if (pair) entry.fields[text_member(*pair, "name")] = text_member(*pair, "value");
        }
    }
    return entries;
}

std::string connect_trace(std::string_view snapshot, std::uint64_t since_us) {
    const auto entries = diagnostics_since(snapshot, since_us);
    if (!entries) return "unavailable";
    if (entries->empty()) return "none";
    std::vector<std::string> steps;
    const std::size_t dropped = entries->size() - std::min(entries->size(), kMaxTraceEntries);
    if (dropped > 0) steps.push_back(fmt::format("…({} earlier)", dropped));
    for (std::size_t i = dropped; i < entries->size(); ++i)
        steps.push_back((*entries)[i].step + (*entries)[i].event);
    return fmt::format("{}", fmt::join(steps, " > "));
}

}  // namespace quillomar::app

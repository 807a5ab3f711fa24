#include "transport/connection_diagnostics.h"

#include <fmt/format.h>

#include <algorithm>
#include <deque>
#include <filesystem>
#include <limits>

#include "base/clock.h"
#include "base/debug_file.h"
#include "base/environment.h"
#include "base/guarded.h"
#include "base/make_leaked.h"
#include "base/utf8.h"

namespace quillomar::transport {
namespace {

constexpr std::size_t kMaxEvents = 256;
constexpr std::size_t kMaxStepLen = 16;
constexpr std::size_t kMaxNameLen = 64;
constexpr std::size_t kMaxValueLen = 256;

using Events = std::deque<std::string>;  // JSON objects, oldest first

base::Guarded<Events>& recorded() {
    static auto& events = base::make_leaked<base::Guarded<Events>>();
    return events;
}

bool is_kept(char32_t c) {
    const bool letter_or_digit = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9');
    return letter_or_digit || (c < 0x80 && std::string_view(" %()-./:=[]_").find(static_cast<char>(c)) !=
                                               std::string_view::npos);
}

/// Truncates the string to `limit` characters and replaces unusual ones, so that the result needs no escaping
/// in JSON.
std::string sanitized(std::string_view text, std::size_t limit) {
    std::string out;
    for (std::size_t at = 0; at < text.size() && out.size() < limit;) {
        const base::CodePoint c = base::code_point_at(text, at);
        out += c.length == 1 && is_kept(c.value) ? static_cast<char>(c.value) : '_';
        at += std::max<std::size_t>(c.length, 1);
    }
    return out;
}

std::string event_json(std::string_view step, std::string_view event,
                       const ConnectionDiagnosticFields& fields) {
    const auto now = std::min<std::uint64_t>(base::unix_time_us(), std::numeric_limits<std::int64_t>::max());
    std::string json = fmt::format(R"({{"timestamp_us":{},"step":"{}","event":"{}","fields":[)", now,
                                   sanitized(step, kMaxStepLen), sanitized(event, kMaxNameLen));
    for (const ConnectionDiagnosticField& field : fields) {
        json += fmt::format(R"({}{{"name":"{}","value":"{}"}})", &field == fields.data() ? "" : ",",
                            sanitized(field.name, kMaxNameLen), sanitized(field.value, kMaxValueLen));
    }
    return json + "]}";
}

std::filesystem::path dump_folder() {
    return base::environment("QUILLOMAR_CONNECT_DIAG_DIR").value_or("/tmp");
}

}  // namespace

void diagnostic_event(std::string_view step, std::string_view event,
                      const ConnectionDiagnosticFields& fields) {
    recorded().change([&](Events& events) {
        if (events.size() >= kMaxEvents) events.pop_front();
        events.push_back(event_json(step, event, fields));
    });
}

void record_connection_diagnostic_context(const ConnectionDiagnosticFields& fields) {
    diagnostic_event("[00]", "client_context", fields);
}

std::string connection_diagnostics_snapshot_json() {
    return fmt::format("[{}]", fmt::join(recorded().get(), ","));
}

void maybe_dump_connect_diagnostics(std::string_view outcome) {
    const std::filesystem::path folder = dump_folder();
    std::error_code ignored;
    if (!std::filesystem::exists(folder / "quillomar-connect-debug", ignored)) return;
    base::append_to_debug_file(
        folder / "quillomar-connect-diag.jsonl",
        fmt::format(R"({{"dumped_at_ms":{},"outcome":"{}","ring":{}}})"
                    "\n",
                    base::unix_time_ms(), outcome, connection_diagnostics_snapshot_json()));
}

}  // namespace quillomar::transport

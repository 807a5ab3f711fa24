#include "pop/reporting_settings.h"

#include <fmt/format.h>

#include "base/environment.h"
#include "base/files.h"
#include "base/strings.h"

namespace quillomar::pop {
namespace {

constexpr std::size_t kMaxTokenFileSize = 65536;

}  // namespace

std::optional<std::string> read_agent_token() {
    if (auto token = base::environment("QUILLOMAR_POP_AGENT_TOKEN")) return token;
    const auto file = base::environment("QUILLOMAR_POP_AGENT_TOKEN_FILE");
    if (!file) return std::nullopt;
    const auto content = base::read_text_file(*file, kMaxTokenFileSize);
    return content ? std::optional(std::string(base::trim(*content))) : std::nullopt;
}

std::optional<ApiReporting> read_api_reporting() {
    ApiReporting reporting{base::environment("QUILLOMAR_POP_API_REPORT_URL").value_or(""),
                           base::environment("QUILLOMAR_POP_ID").value_or(""),
                           read_agent_token().value_or("")};
    while (reporting.url.ends_with('/')) reporting.url.pop_back();
    if (reporting.url.empty() || reporting.pop_id.empty() || reporting.token.empty()) {
        fmt::print(stderr,
                   "WARN POP API reporting disabled: set QUILLOMAR_POP_API_REPORT_URL, QUILLOMAR_POP_ID, and "
                   "QUILLOMAR_POP_AGENT_TOKEN or QUILLOMAR_POP_AGENT_TOKEN_FILE\n");
        return std::nullopt;
    }
    const bool may_be_plain = base::environment("QUILLOMAR_POP_API_REPORT_ALLOW_HTTP") == "1";
    if (!reporting.url.starts_with("https://") && !may_be_plain) {
        fmt::print(stderr,
                   "WARN POP API reporting disabled: QUILLOMAR_POP_API_REPORT_URL must use https (set "
                   "QUILLOMAR_POP_API_REPORT_ALLOW_HTTP=1 only for controlled testing)\n");
        return std::nullopt;
    }
    return reporting;
}

}  // namespace quillomar::pop

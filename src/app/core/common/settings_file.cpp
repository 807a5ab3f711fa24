#include "app/core/common/settings_file.h"

#include <fmt/format.h>

#include "app/core/common/app_logger.h"
#include "base/stored_file.h"
#include "base/words.h"

namespace quillomar::app::settings_detail {

std::optional<std::string> read(const std::filesystem::path& file) {
    constexpr std::size_t kLongestFile = 1024 * 1024;
    const auto text = base::read_text_file(file, kLongestFile);
    if (!text && text.error().kind() == base::IoErrorKind::NotFound) return std::nullopt;
    if (text && base::trim(*text).starts_with('{')) return *text;
    put_aside(file, text ? "it holds no JSON object" : text.error().message());
    return std::nullopt;
}

void put_aside(const std::filesystem::path& file, std::string_view why) {
    std::error_code failed;
    std::filesystem::rename(file, file.string() + ".corrupt", failed);
    log_warn("app", fmt::format("{} can't be read and {}", file.string(), failed ? "stays" : "was put aside"),
             why);
}

void write(const std::filesystem::path& file, std::string_view json) {
    const auto stored = base::store_note(file, bytes_of(json));
    if (!stored) log_warn("app", fmt::format("{} can't be saved", file.string()), stored.error().message());
}

}  // namespace quillomar::app::settings_detail

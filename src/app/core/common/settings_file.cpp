#include "app/core/common/settings_file.h"

#include <fmt/format.h>

#include "app/core/common/app_logger.h"
#include "base/stored_file.h"
#include "base/strings.h"

namespace quillomar::app::settings_detail {

std::expected<std::optional<std::string>, base::IoError> read(const std::filesystem::path& file) {
    constexpr std::size_t kMaxFileSize = 1024 * 1024;
    const auto text = base::read_text_file(file, kMaxFileSize);
    if (text && base::trim(*text).starts_with('{')) return *text;
    if (text) {
        move_aside(file, "it contains no JSON object");
        return std::nullopt;
    }
    using enum base::IoErrorKind;
    switch (text.error().kind()) {
        case NotFound: return std::nullopt;
        case InvalidData:
        case IsADirectory:
        case FileTooLarge:
        case PermissionDenied:  // for example if the file belongs to root
            move_aside(file, text.error().message());
            return std::nullopt;
        default: break;
    }
    log_warn("app", fmt::format("reading {} failed; the file won't be changed", file.string()),
             text.error().message());
    return fail(text.error());
}

void move_aside(const std::filesystem::path& file, std::string_view why) {
    constexpr int kMaxCopies = 100;
    std::filesystem::path aside = file.string() + ".corrupt";
    std::error_code failed;
    for (int copy = 2; copy <= kMaxCopies && std::filesystem::exists(aside, failed); ++copy)
        aside = fmt::format("{}.corrupt-{}", file.string(), copy);
    std::filesystem::rename(file, aside, failed);
    log_warn("app",
             fmt::format("{} is unusable and {}", file.string(), failed ? "can't be renamed" : "was renamed"),
             why);
}

void write(const std::filesystem::path& file, std::string_view json) {
    const auto stored = base::store_file(file, bytes_of(json));
    if (!stored) log_warn("app", fmt::format("{} can't be saved", file.string()), stored.error().message());
}

}  // namespace quillomar::app::settings_detail

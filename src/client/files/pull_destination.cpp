#include "client/files/pull_destination.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/statvfs.h>

#include <algorithm>
#include <limits>

#include "base/utf8.h"

namespace quillomar::client {
namespace {

using transport::connect_error::Io;
using transport::connect_error::Protocol;

constexpr std::uint64_t kLeftFree = 128 << 20;
constexpr int kMostPartialFiles = 1000;  // of one name

bool belongs_in_a_name(char32_t character) {
    const bool control = character < 0x20 || (character >= 0x7F && character <= 0x9F);
    const bool separator = character == '/' || character == ':' || character == '\\';
    const bool turns_text =
        (character >= 0x202A && character <= 0x202E) || (character >= 0x2066 && character <= 0x2069);
    return !control && !separator && !turns_text;
}

bool is_device_name(std::string_view name) {
    std::string stem(name.substr(0, name.find('.')));
    std::ranges::transform(stem, stem.begin(), [](char c) { return c >= 'a' && c <= 'z' ? c - 32 : c; });
    if (stem == "CON" || stem == "PRN" || stem == "AUX" || stem == "NUL") return true;
    return stem.size() == 4 && (stem.starts_with("COM") || stem.starts_with("LPT")) && stem[3] >= '1' &&
           stem[3] <= '9';
}

}  // namespace

std::expected<std::string, transport::ConnectError> sanitize_pull_basename(std::string_view name) {
    std::string kept;
    for (std::size_t at = 0; at < name.size();) {
        const base::CodePoint character = base::code_point_at(name, at);
        if (character.length > 0 && belongs_in_a_name(character.value)) {
            kept += name.substr(at, character.length);
        }
        at += std::max<std::size_t>(character.length, 1);
    }
    const std::size_t first = kept.find_first_not_of(" .");
    if (first == std::string::npos) return fail(Protocol{"unsafe pull destination name"});
    kept = kept.substr(first, kept.find_last_not_of(" .") - first + 1);
    if (is_device_name(kept)) return fail(Protocol{"reserved pull destination name"});
    return kept;
}

std::expected<base::PendingFile, transport::ConnectError> create_partial_file(
    const std::filesystem::path& folder, const std::string& name) {
    if (auto created = base::create_folders(folder, 0777); !created) return fail(Io{created.error()});
    std::error_code ignored;
    if (std::filesystem::exists(std::filesystem::symlink_status(folder / name, ignored))) {
        return fail(Protocol{"pull destination already exists"});
    }
    for (int number = 1;; ++number) {
        std::filesystem::path partial =
            folder / (number == 1 ? name + ".part" : fmt::format("{}.{}.part", name, number));
        auto file = base::open_file(partial, O_WRONLY | O_CREAT | O_EXCL, 0666);
        if (file) return base::PendingFile(*std::move(file), std::move(partial), folder / name);
        const bool taken = file.error().kind() == base::IoErrorKind::AlreadyExists;
        if (!taken || number == kMostPartialFiles) return fail(Io{file.error()});
    }
}

Outcome<transport::ConnectError> preflight_destination_space(const std::filesystem::path& folder,
                                                             std::uint64_t file_size) {
    struct statvfs disk {};
    if (::statvfs(folder.c_str(), &disk) != 0) return fail(Protocol{"destination disk preflight failed"});
    constexpr std::uint64_t kMax = std::numeric_limits<std::uint64_t>::max();
    const std::uint64_t wanted = file_size > kMax - kLeftFree ? kMax : file_size + kLeftFree;
    std::uint64_t free = 0;
    const bool more_than_counts = __builtin_mul_overflow(disk.f_bavail, disk.f_frsize, &free);
    if (!more_than_counts && free < wanted) {
        return fail(Protocol{"destination disk free below file limit"});
    }
    return {};
}

}  // namespace quillomar::client

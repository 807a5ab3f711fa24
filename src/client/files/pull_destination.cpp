#include "client/files/pull_destination.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/xattr.h>

#include <array>
#include <limits>
#include <optional>

#include "base/file_name.h"
#include "base/hex.h"

namespace quillomar::client {
namespace {

namespace fs = std::filesystem;
using transport::connect_error::Io;
using transport::connect_error::Protocol;

constexpr std::uint64_t kMinFreeSpace = 128 << 20;
constexpr int kMaxPartialFiles = 1000;  // limit per file name
constexpr std::chrono::hours kAbandonedAfter = std::chrono::days(7);

/// An extended attribute of our partial files: the SHA-256 digest of the complete file, followed by the name
/// of the partial file. If the name differs, the user has renamed the file to keep it.
constexpr const char* kMark = "user.quillomar.download";

std::string mark_of(const fs::path& partial, const crypto::Hash& sha256) {
    return base::to_hex(sha256) + partial.filename().string();
}

std::string read_mark(const base::FileDescriptor& file) {
    std::array<char, 1024> mark;
    const ssize_t length = ::fgetxattr(file.get(), kMark, mark.data(), mark.size());
    return {mark.data(), static_cast<std::size_t>(std::max<ssize_t>(length, 0))};
}

bool write_mark(const base::FileDescriptor& file, const std::string& mark) {
    return ::fsetxattr(file.get(), kMark, mark.data(), mark.size(), 0) == 0;
}

std::uint64_t size_of(const base::FileDescriptor& file) {
    struct stat status{};
    return ::fstat(file.get(), &status) == 0 ? static_cast<std::uint64_t>(status.st_size) : 0;
}

fs::path partial_path(const fs::path& folder, const std::string& name, int number) {
    return folder / base::with_suffix("." + name, number == 1 ? ".part" : fmt::format(".{}.part", number));
}

/// Downloads lock their partial files, so that no other download continues them.
bool lock(const base::FileDescriptor& file) { return ::flock(file.get(), LOCK_EX | LOCK_NB) == 0; }

/// Returns std::nullopt if the file belongs to the user or to a running download.
std::optional<base::FileDescriptor> open_abandoned(const fs::path& partial) {
    auto file = base::open_file(partial, O_RDWR | O_NOFOLLOW | O_NONBLOCK);
    if (!file) return std::nullopt;
    const std::string mark = read_mark(*file);
    const bool is_ours =
        mark.size() == mark_of(partial, {}).size() && mark.ends_with(partial.filename().string());
    if (!is_ours || !lock(*file) || !base::is_at(*file, partial)) return std::nullopt;
    return *std::move(file);
}

/// Earlier versions left partial files as `NAME.part`. Renames such a file, so that its download continues.
void rename_old_partial_file(const fs::path& folder, const std::string& name) {
    const fs::path old = folder / base::with_suffix(name, ".part");
    const fs::path partial = partial_path(folder, name, 1);
    const auto abandoned = open_abandoned(old);
    if (!abandoned || ::renameat2(AT_FDCWD, old.c_str(), AT_FDCWD, partial.c_str(), RENAME_NOREPLACE) != 0)
        return;
    std::string mark = read_mark(*abandoned);
    mark.replace(mark.size() - old.filename().string().size(), std::string::npos, partial.filename());
    write_mark(*abandoned, mark);
}

}  // namespace

std::expected<std::string, transport::ConnectError> sanitize_pull_basename(std::string_view name) {
    std::string kept = base::plain_file_name(name, "/:\\");
    if (kept.empty()) return fail(Protocol{"unsafe pull destination name"});
    if (base::is_device_name(kept)) return fail(Protocol{"reserved pull destination name"});
    return kept;
}

Outcome<transport::ConnectError> prepare_destination(const fs::path& folder, const std::string& name) {
    if (auto created = base::create_folders(folder, 0777); !created) return fail(Io{created.error()});
    std::error_code error;
    const fs::file_status status = fs::symlink_status(folder / name, error);
    if (status.type() == fs::file_type::none) return fail(Io{base::IoError::os(error.value())});
    if (fs::exists(status)) return fail(Protocol{"pull destination already exists"});
    return {};
}

std::expected<PartialFile, base::IoError> open_partial_file(const fs::path& folder, const std::string& name,
                                                            const crypto::Hash& sha256, std::uint64_t size) {
    rename_old_partial_file(folder, name);
    for (int number = 1; number <= kMaxPartialFiles; ++number) {
        const fs::path partial = partial_path(folder, name, number);
        const std::string mark = mark_of(partial, sha256);
        if (auto abandoned = open_abandoned(partial)) {
            const std::uint64_t bytes = size_of(*abandoned);
            const bool continues = read_mark(*abandoned) == mark && bytes <= size;
            if (!continues && (::ftruncate(abandoned->get(), 0) != 0 || !write_mark(*abandoned, mark)))
                return fail(base::IoError::last());
            return PartialFile{{*std::move(abandoned), partial, folder / name}, continues ? bytes : 0};
        }
        auto created = base::open_file(partial, O_RDWR | O_CREAT | O_EXCL, 0666);
        if (created) {
            const bool marked = lock(*created) && write_mark(*created, mark);
            return PartialFile{{*std::move(created), partial, folder / name}, 0, marked};
        }
        if (created.error().kind() != base::IoErrorKind::AlreadyExists) return fail(created.error());
    }
    return fail(base::IoError::os(EEXIST));
}

Outcome<base::IoError> complete_partial_file(PartialFile& partial) {
    TRY_DO(base::flush_to_disk(partial.file.file()));
    TRY_DO(partial.file.publish_new_anywhere());
    ::fremovexattr(partial.file.file().get(), kMark);
    return {};
}

void remove_old_partial_files(const fs::path& folder) {
    std::error_code failed;
    for (fs::directory_iterator entry(folder, failed); !failed && entry != fs::directory_iterator();
         entry.increment(failed)) {
        const fs::path& partial = entry->path();
        if (partial.extension() != ".part") continue;
        std::error_code unknown;
        const auto written = fs::last_write_time(partial, unknown);
        if (unknown || fs::file_time_type::clock::now() - written < kAbandonedAfter) continue;
        if (const auto abandoned = open_abandoned(partial)) ::unlink(partial.c_str());
    }
}

Outcome<transport::ConnectError> preflight_destination_space(const fs::path& folder,
                                                             std::uint64_t missing_bytes) {
    struct statvfs disk{};
    if (::statvfs(folder.c_str(), &disk) != 0) return fail(Protocol{"destination disk preflight failed"});
    constexpr std::uint64_t kMax = std::numeric_limits<std::uint64_t>::max();
    const std::uint64_t required =
        missing_bytes > kMax - kMinFreeSpace ? kMax : missing_bytes + kMinFreeSpace;
    std::uint64_t free = 0;
    const bool more_than_counts = __builtin_mul_overflow(disk.f_bavail, disk.f_frsize, &free);
    if (!more_than_counts && free < required) {
        return fail(Protocol{"destination disk free below file limit"});
    }
    return {};
}

}  // namespace quillomar::client

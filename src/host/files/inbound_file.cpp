#include "host/files/inbound_file.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/xattr.h>

#include <array>
#include <cerrno>
#include <climits>
#include <limits>

#include "base/file_name.h"
#include "base/system_call.h"
#include "host/files/file_names.h"

namespace quillomar::host {
namespace {

using namespace file_dispatch_error;
using base::IoError;

constexpr std::uint64_t kMinFreeSpace = 128 << 20;
/// Extended attribute that contains the temporary name. If it differs from the actual name, the user has
/// renamed the file, and it is no longer treated as a partial file.
constexpr const char* kPartialMark = "user.quillomar.partial";

FileDispatchError already_exists() { return Io{"already_exists"}; }

Outcome<FileDispatchError> check_free(const Directory& folder, const std::string& name) {
    struct stat status{};
    if (::fstatat(folder.fd(), name.c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0) {
        return errno == ENOENT ? Outcome<FileDispatchError>() : fail(file_dispatch_error_of(IoError::last()));
    }
    if (S_ISLNK(status.st_mode)) return fail(SymlinkDenied{});
    return fail(already_exists());
}

/// Returns a path for a name in an open folder. It remains valid if the folder is moved.
std::filesystem::path path_in(const Directory& folder, const std::string& name) {
    return std::filesystem::path("/proc/self/fd") / std::to_string(folder.fd()) / name;
}

}  // namespace

bool InboundFile::is_partial(const Directory& folder, const std::string& name) {
    if (!name.ends_with(".part")) return false;
    const auto file = folder.open_read(name);
    if (!file) return false;
    std::array<char, NAME_MAX> mark{};
    const ssize_t length = ::fgetxattr(file->file.get(), kPartialMark, mark.data(), mark.size());
    return length > 0 && name == std::string_view(mark.data(), static_cast<std::size_t>(length));
}

std::expected<InboundFile, FileDispatchError> InboundFile::create_new(const RootedDir& root,
                                                                      std::string_view path,
                                                                      std::uint64_t size,
                                                                      std::uint64_t transfer_id) {
    if (!root.writable()) return fail(NotWritable{});
    TRY(RootedDir::Place place, root.find_place(path));
    TRY(std::string name, sanitize_file_name(place.name));
    TRY_DO(check_free(place.folder, name));
    const std::string partial = base::with_suffix(name, fmt::format(".{}.part", transfer_id));
    const std::filesystem::path path_of_partial = path_in(place.folder, partial);
    // A previous host process has left the partial file of the same transfer.
    if (is_partial(place.folder, partial)) ::unlink(path_of_partial.c_str());
    auto file = base::open_file(path_of_partial, O_WRONLY | O_CREAT | O_EXCL, 0666);
    if (!file) return fail(file_dispatch_error_of(file.error()));
    ::fsetxattr(file->get(), kPartialMark, partial.data(), partial.size(), 0);
    base::PendingFile pending(*std::move(file), path_of_partial, path_in(place.folder, name));
    InboundFile inbound(std::move(place.folder), std::move(pending), size);
    TRY_DO(inbound.reserve());
    return inbound;
}

Outcome<FileDispatchError> InboundFile::reserve() const {
    const int file = file_.file().get();
    struct statvfs disk{};
    if (::fstatvfs(file, &disk) != 0) return fail(DiskPreflightFailed{});
    std::uint64_t free = 0;
    if (__builtin_mul_overflow(disk.f_bavail, disk.f_frsize, &free)) {
        free = std::numeric_limits<std::uint64_t>::max();
    }
    if (free < size_ + kMinFreeSpace) return fail(DiskPreflightFailed{});
    if (size_ == 0) return {};
    // Not posix_fallocate(): if the file system can't reserve space, it writes zeros, which takes minutes on
    // a USB stick.
    const auto reserved =
        base::retry_interrupted([&] { return ::fallocate(file, 0, 0, static_cast<off_t>(size_)); });
    if (!reserved && reserved.error().code() != EOPNOTSUPP) return fail(DiskPreflightFailed{});
    return {};
}

Outcome<IoError> InboundFile::write(ByteView bytes) { return base::write_all(file_.file(), bytes); }

Outcome<FileDispatchError> InboundFile::commit() {
    const base::FileDescriptor& file = file_.file();
    if (auto flushed = base::flush_to_disk(file); !flushed)
        return fail(file_dispatch_error_of(flushed.error()));
    struct stat status{};
    if (::fstat(file.get(), &status) != 0 || status.st_size != static_cast<off_t>(size_)) {
        return fail(NotRegularFile{});
    }
    if (auto published = file_.publish_new_anywhere(); !published) {
        if (published.error().kind() == base::IoErrorKind::AlreadyExists) return fail(already_exists());
        return fail(file_dispatch_error_of(published.error()));
    }
    ::fremovexattr(file.get(), kPartialMark);
    return {};
}

}  // namespace quillomar::host

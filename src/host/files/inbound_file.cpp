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

#include "base/files.h"
#include "base/system_call.h"
#include "host/files/file_names.h"

namespace quillomar::host {
namespace {

using namespace file_dispatch_error;
using base::IoError;

constexpr std::uint64_t kLeftFree = 128 << 20;
/// An extended attribute that holds the temporary name: a file that was renamed is somebody's own.
constexpr const char* kPartialMark = "user.quillomar.partial";

FileDispatchError already_exists() { return Io{"already_exists"}; }

Outcome<FileDispatchError> check_free(const Directory& folder, const std::string& name) {
    struct stat status {};
    if (::fstatat(folder.fd(), name.c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0) return {};
    if (S_ISLNK(status.st_mode)) return fail(SymlinkDenied{});
    return fail(already_exists());
}

/// Moves a file to a name that nobody has, also where the file system can't tell in one step.
Outcome<IoError> move_to_free_name(int folder, const char* from, const char* to) {
    if (::renameat2(folder, from, folder, to, RENAME_NOREPLACE) == 0) return {};
    if (errno != EINVAL || ::linkat(folder, from, folder, to, 0) != 0) return fail(IoError::last());
    if (::unlinkat(folder, from, 0) != 0) return fail(IoError::last());
    return {};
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

    InboundFile inbound(std::move(place.folder), name, fmt::format("{}.{}.part", name, transfer_id), size);
    const int folder = inbound.folder_.fd();
    const char* partial = inbound.partial_.c_str();
    // Of the same transfer, which a host that ended left behind.
    if (is_partial(inbound.folder_, inbound.partial_)) ::unlinkat(folder, partial, 0);
    const auto file = base::retry_interrupted(
        [&] { return ::openat(folder, partial, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666); });
    if (!file) return fail(file_dispatch_error_of(file.error()));
    inbound.file_ = base::FileDescriptor(static_cast<int>(*file));
    ::fsetxattr(inbound.file_.get(), kPartialMark, partial, inbound.partial_.size(), 0);
    TRY_DO(inbound.reserve());
    return inbound;
}

Outcome<FileDispatchError> InboundFile::reserve() const {
    struct statvfs disk {};
    if (::fstatvfs(file_.get(), &disk) != 0) return fail(DiskPreflightFailed{});
    std::uint64_t free = 0;
    if (__builtin_mul_overflow(disk.f_bavail, disk.f_frsize, &free)) {
        free = std::numeric_limits<std::uint64_t>::max();
    }
    if (free < size_ + kLeftFree) return fail(DiskPreflightFailed{});
    if (size_ > 0 && ::posix_fallocate(file_.get(), 0, static_cast<off_t>(size_)) != 0) {
        return fail(DiskPreflightFailed{});
    }
    return {};
}

InboundFile::~InboundFile() {
    if (file_) ::unlinkat(folder_.fd(), partial_.c_str(), 0);
}

Outcome<IoError> InboundFile::write(ByteView bytes) { return base::write_all(file_, bytes); }

Outcome<FileDispatchError> InboundFile::commit() {
    if (auto flushed = base::flush_to_disk(file_); !flushed)
        return fail(file_dispatch_error_of(flushed.error()));
    struct stat status {};
    if (::fstat(file_.get(), &status) != 0 || status.st_size != static_cast<off_t>(size_)) {
        return fail(NotRegularFile{});
    }
    if (auto moved = move_to_free_name(folder_.fd(), partial_.c_str(), name_.c_str()); !moved) {
        if (moved.error().kind() == base::IoErrorKind::AlreadyExists) return fail(already_exists());
        return fail(file_dispatch_error_of(moved.error()));
    }
    ::fremovexattr(file_.get(), kPartialMark);
    file_.reset();
    ::fsync(folder_.fd());
    return {};
}

}  // namespace quillomar::host

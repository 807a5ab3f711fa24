#include "host/files/inbound_file.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/stat.h>
#include <sys/statvfs.h>

#include <cerrno>
#include <limits>

#include "base/files.h"
#include "base/system_call.h"
#include "host/files/file_names.h"

namespace quillomar::host {
namespace {

using namespace file_dispatch_error;
using base::IoError;

constexpr std::uint64_t kLeftFree = 128 << 20;

FileDispatchError already_exists() { return Io{"already_exists"}; }

bool is_taken(const Directory& folder, const std::string& name) {
    struct stat ignored {};
    return ::fstatat(folder.fd(), name.c_str(), &ignored, AT_SYMLINK_NOFOLLOW) == 0;
}

/// Moves a file to a name that nobody has, also where the file system can't tell in one step.
Outcome<IoError> move_to_free_name(int folder, const char* from, const char* to) {
    if (::renameat2(folder, from, folder, to, RENAME_NOREPLACE) == 0) return {};
    if (errno != EINVAL || ::linkat(folder, from, folder, to, 0) != 0) return fail(IoError::last());
    if (::unlinkat(folder, from, 0) != 0) return fail(IoError::last());
    return {};
}

}  // namespace

std::expected<InboundFile, FileDispatchError> InboundFile::create_new(const RootedDir& root,
                                                                      std::string_view path,
                                                                      std::uint64_t size,
                                                                      std::uint64_t transfer_id) {
    if (!root.writable()) return fail(NotWritable{});
    TRY(RootedDir::Place place, root.find_place(path));
    TRY(std::string name, sanitize_file_name(place.name));
    if (is_taken(place.folder, name)) return fail(already_exists());

    InboundFile inbound(std::move(place.folder), name, fmt::format("{}.{}.part", name, transfer_id), size);
    const int folder = inbound.folder_.fd();
    const char* partial = inbound.partial_.c_str();
    ::unlinkat(folder, partial, 0);  // of the same transfer, which a host that ended left behind
    const auto file = base::retry_interrupted(
        [&] { return ::openat(folder, partial, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666); });
    if (!file) return fail(file_dispatch_error_of(file.error()));
    inbound.file_ = base::FileDescriptor(static_cast<int>(*file));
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
    file_.reset();
    ::fsync(folder_.fd());
    return {};
}

}  // namespace quillomar::host

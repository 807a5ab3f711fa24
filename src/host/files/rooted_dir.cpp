#include "host/files/rooted_dir.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <span>

#include "base/files.h"
#include "base/io_error_description.h"
#include "base/system_call.h"
#include "host/files/file_names.h"

namespace quillomar::host {
namespace {

using namespace file_dispatch_error;
using base::FileDescriptor;
using base::IoError;
using base::IoErrorKind;

/// Returns the status of a directory entry. Doesn't follow symbolic links.
std::expected<struct stat, FileDispatchError> status_of(int folder, const std::string& name) {
    struct stat status{};
    if (::fstatat(folder, name.c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0) {
        return fail(file_dispatch_error_of(IoError::last()));
    }
    if (S_ISLNK(status.st_mode)) return fail(SymlinkDenied{});
    return status;
}

/// Doesn't block, even if something else has got this name since status_of() was called.
std::expected<FileDescriptor, FileDispatchError> open_at(int folder, const std::string& name, int flags) {
    const auto file = base::retry_interrupted([&] {
        return ::openat(folder, name.c_str(),
                        flags | O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_NOCTTY | O_CLOEXEC);
    });
    if (!file) return fail(file_dispatch_error_of(file.error()));
    return FileDescriptor(static_cast<int>(*file));
}

/// Opens a subfolder level by level, so that no symbolic link is followed.
std::expected<Directory, FileDispatchError> descend(const Directory& from,
                                                    std::span<const std::string> names) {
    TRY(Directory folder, from.open_dir("."));
    for (const std::string& name : names) {
        TRY(Directory next, folder.open_dir(name));
        folder = std::move(next);
    }
    return folder;
}

}  // namespace

FileDispatchError file_dispatch_error_of(const IoError& error) {
    if (error.kind() == IoErrorKind::PermissionDenied) return PermissionDenied{};
    if (error.kind() == IoErrorKind::InvalidInput) return UnsafePathComponent{};
    return Io{std::string(description(error.kind()))};
}

std::expected<Directory, FileDispatchError> Directory::open(const std::filesystem::path& path) {
    auto folder = base::open_file(path, O_RDONLY | O_DIRECTORY);
    if (folder) return read(*folder);
    if (folder.error().kind() == IoErrorKind::NotADirectory) return fail(NotDirectory{});
    return fail(file_dispatch_error_of(folder.error()));
}

std::expected<Directory, FileDispatchError> Directory::read(const FileDescriptor& folder) {
    Directory directory;
    const int fd = ::fcntl(folder.get(), F_DUPFD_CLOEXEC, 0);  // fdopendir() keeps it
    if (fd >= 0) directory.entries_.reset(::fdopendir(fd));
    if (directory.entries_) return directory;
    const IoError error = IoError::last();
    if (fd >= 0) ::close(fd);
    return fail(file_dispatch_error_of(error));
}

std::expected<Directory, FileDispatchError> Directory::open_dir(const std::string& name) const {
    TRY(const struct stat status, status_of(fd(), name));
    if (!S_ISDIR(status.st_mode)) return fail(NotDirectory{});
    TRY(const FileDescriptor folder, open_at(fd(), name, O_DIRECTORY));
    return read(folder);
}

std::expected<SharedFile, FileDispatchError> Directory::open_read(const std::string& name) const {
    TRY(struct stat status, status_of(fd(), name));
    if (!S_ISREG(status.st_mode)) return fail(NotRegularFile{});
    TRY(FileDescriptor file, open_at(fd(), name, 0));
    if (::fstat(file.get(), &status) != 0) return fail(file_dispatch_error_of(IoError::last()));
    if (!S_ISREG(status.st_mode)) return fail(NotRegularFile{});
    return SharedFile{std::move(file), static_cast<std::uint64_t>(status.st_size)};
}

std::expected<std::optional<std::string>, FileDispatchError> Directory::next_name() {
    while (true) {
        errno = 0;
        const dirent* entry = ::readdir(entries_.get());
        if (!entry && errno != 0) return fail(file_dispatch_error_of(IoError::last()));
        if (!entry) return std::nullopt;
        const std::string_view name = entry->d_name;
        if (name != "." && name != "..") return std::string(name);
    }
}

std::optional<DirectoryEntry> Directory::entry(const std::string& name) const {
    using Kind = DirectoryEntry::Kind;
    struct stat status{};
    if (::fstatat(fd(), name.c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0) return std::nullopt;
    const Kind kind = S_ISREG(status.st_mode)   ? Kind::File
                      : S_ISDIR(status.st_mode) ? Kind::Directory
                                                : Kind::Other;
    if (kind == Kind::Other) return DirectoryEntry{.name = name};
    return DirectoryEntry{.name = name,
                          .kind = kind,
                          .size = static_cast<std::uint64_t>(status.st_size),
                          .read_only = (status.st_mode & (S_IWUSR | S_IWGRP | S_IWOTH)) == 0,
                          .modified_s = status.st_mtim.tv_sec};
}

std::expected<RootedDir, FileDispatchError> RootedDir::open(const std::filesystem::path& path,
                                                            bool writable) {
    TRY(Directory folder, Directory::open(path));
    return RootedDir(std::move(folder), writable);
}

std::expected<Directory, FileDispatchError> RootedDir::open_dir(std::string_view path) const {
    TRY(const auto names, sanitize_relative_path(path));
    return descend(folder_, names);
}

std::expected<SharedFile, FileDispatchError> RootedDir::open_read(std::string_view path) const {
    TRY(const Place place, find_place(path));
    return place.folder.open_read(place.name);
}

std::expected<RootedDir::Place, FileDispatchError> RootedDir::find_place(std::string_view path) const {
    TRY(auto names, sanitize_relative_path(path));
    if (names.empty()) return fail(UnsafePathComponent{});
    TRY(Directory folder, descend(folder_, std::span(names).first(names.size() - 1)));
    return Place{std::move(folder), std::move(names.back())};
}

}  // namespace quillomar::host

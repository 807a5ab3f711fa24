#include "base/files.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <array>

#include "base/system_call.h"
#include "base/utf8.h"

namespace quillomar::base {
namespace {

/// If root has created a file in another user's folder, as with sudo, makes that user its owner. Otherwise
/// the user's own programs couldn't open it.
void chown_to_folder_owner(const FileDescriptor& made, const std::filesystem::path& path) {
    struct stat folder{};
    if (::geteuid() != 0 || ::stat(folder_of(path).c_str(), &folder) != 0 || folder.st_uid == 0) return;
    std::ignore = ::fchown(made.get(), folder.st_uid, folder.st_gid);
}

}  // namespace

std::expected<FileDescriptor, IoError> open_file(const std::filesystem::path& path, int flags, mode_t mode) {
    if ((flags & (O_CREAT | O_EXCL)) == O_CREAT && ::geteuid() == 0) {  // shows whether the file is new
        auto made = open_file(path, flags | O_EXCL, mode);
        if (made || made.error().kind() != IoErrorKind::AlreadyExists) return made;
    }
    TRY(std::size_t fd, retry_interrupted([&] { return ::open(path.c_str(), flags | O_CLOEXEC, mode); }));
    FileDescriptor file(static_cast<int>(fd));
    if ((flags & O_EXCL) != 0) chown_to_folder_owner(file, path);
    return file;
}

std::expected<Bytes, IoError> read_file(const std::filesystem::path& path, std::size_t limit) {
    TRY(FileDescriptor file, open_file(path, O_RDONLY));
    return read_file(file, limit);
}

std::expected<Bytes, IoError> read_file(const FileDescriptor& file, std::size_t limit) {
    Bytes bytes;
    std::array<std::uint8_t, 16384> piece;
    while (true) {
        TRY(std::size_t count,
            retry_interrupted([&] { return ::read(file.get(), piece.data(), piece.size()); }));
        if (count == 0) return bytes;
        if (count > limit - bytes.size()) return fail(IoError::os(EFBIG));
        bytes.insert(bytes.end(), piece.begin(), piece.begin() + static_cast<std::ptrdiff_t>(count));
    }
}

std::expected<std::string, IoError> read_text_file(const std::filesystem::path& path, std::size_t limit) {
    TRY(Bytes bytes, read_file(path, limit));
    if (!is_utf8(bytes))
        return fail(IoError::fixed(IoErrorKind::InvalidData, "stream did not contain valid UTF-8"));
    return std::string(text_of(bytes));
}

Outcome<IoError> write_all(const FileDescriptor& file, ByteView bytes) {
    while (!bytes.empty()) {
        TRY(std::size_t count,
            retry_interrupted([&] { return ::write(file.get(), bytes.data(), bytes.size()); }));
        bytes = bytes.subspan(count);
    }
    return {};
}

Outcome<IoError> flush_to_disk(const FileDescriptor& file) {
    TRY_DO(retry_interrupted([&] { return ::fsync(file.get()); }));
    return {};
}

Outcome<IoError> flush_folder(const std::filesystem::path& folder) {
    TRY(FileDescriptor opened, open_file(folder, O_RDONLY | O_DIRECTORY));
    auto flushed = flush_to_disk(opened);
    // Some network file systems return this error.
    bool unsupported = !flushed && flushed.error().kind() == IoErrorKind::InvalidInput;
    return unsupported ? Outcome<IoError>() : flushed;
}

bool is_at(const FileDescriptor& file, const std::filesystem::path& path) {
    struct stat ours{}, there{};
    return ::fstat(file.get(), &ours) == 0 && ::lstat(path.c_str(), &there) == 0 &&
           ours.st_dev == there.st_dev && ours.st_ino == there.st_ino;
}

Outcome<IoError> create_folders(const std::filesystem::path& folder, mode_t mode) {
    struct stat status{};
    if (folder.empty() || (::stat(folder.c_str(), &status) == 0 && S_ISDIR(status.st_mode))) return {};
    TRY_DO(create_folders(folder.parent_path(), mode));
    if (::mkdir(folder.c_str(), mode) == 0) {
        if (auto made = open_file(folder, O_RDONLY | O_DIRECTORY | O_NOFOLLOW)) {
            chown_to_folder_owner(*made, folder);
        }
        return {};
    }
    IoError error = IoError::last();
    bool already_exists = ::stat(folder.c_str(), &status) == 0 && S_ISDIR(status.st_mode);
    return already_exists ? Outcome<IoError>() : fail(error);
}

std::filesystem::path folder_of(const std::filesystem::path& path) {
    return path.has_parent_path() ? path.parent_path() : ".";
}

}  // namespace quillomar::base

#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <vector>

#include "base/clock.h"
#include "base/files.h"

/// The files in which the programs keep their state. They are always replaced as a whole, so readers see
/// either the old or the new contents, even after a crash. A program that changes a file must hold a FileLock
/// while it reads and writes.
namespace quillomar::base {

/// The reason why a file couldn't be stored, and the step that failed.
struct StoreError {
    enum class Step { MakeFolder, Create, Write, Flush, Publish };
    Step step;
    std::filesystem::path path;  ///< path of the folder, the temporary file or the file itself
    IoError error;

    operator IoError() const { return error; }  ///< for callers that don't need the step
    std::string message() const { return error.message(); }
};

/// Replaces the file, or creates it with this mode (before the umask). Creates missing folders with
/// permissions for their owner only. If the file should be readable only by its owner, but the file system
/// doesn't support permissions, returns an error and writes nothing.
Outcome<StoreError> store_file(const std::filesystem::path& path, ByteView bytes, mode_t mode = 0600);

/// Like store_file(), but doesn't wait for the disk. For files that are written often and whose loss is
/// harmless. After a power failure, the file may have its previous contents, or none.
Outcome<StoreError> store_file_without_sync(const std::filesystem::path& path, ByteView bytes,
                                            mode_t mode = 0600);

/// Stores a secret in a new file. Returns AlreadyExists if the file exists. On file systems without hard
/// links, a reader may see an incomplete file; `on_not_atomic` is called in this case.
Outcome<StoreError> store_new_secret(const std::filesystem::path& path, ByteView bytes,
                                     const std::function<void(const IoError&)>& on_not_atomic = nullptr);

/// Removes temporary files that an interrupted store_file() has left behind more than `age` ago. Callers that
/// hold the file's lock may pass an age of zero. Returns a message for each file that couldn't be removed.
std::vector<std::string> remove_stale_temporaries(const std::filesystem::path& path, Duration age);

/// Like remove_stale_temporaries(), but for all files in the folder.
std::vector<std::string> remove_all_stale_temporaries(const std::filesystem::path& folder, Duration age);

/// A file that is written under a temporary name. It then replaces its target, or is removed.
class PendingFile {
 public:
    /// Creates the temporary file next to `target`. The folder must exist.
    static std::expected<PendingFile, IoError> create(const std::filesystem::path& target, mode_t mode);
    /// Takes ownership of an existing temporary file.
    PendingFile(FileDescriptor file, std::filesystem::path temporary, std::filesystem::path target);
    PendingFile(PendingFile&&) noexcept;
    /// Removes the temporary file, unless it was published.
    ~PendingFile();

    const FileDescriptor& file() const { return file_; }
    const std::filesystem::path& temporary() const { return temporary_; }

    /// Replaces the target, and blocks until that is on the disk. Call flush_to_disk() for the file first.
    Outcome<IoError> publish();
    /// Like publish(), but doesn't wait for the disk.
    Outcome<IoError> replace();
    /// Like publish(), but returns AlreadyExists if the target exists.
    Outcome<IoError> publish_new();
    /// Like publish_new(), but also works on file systems without hard links, such as exFAT. On some of them,
    /// an empty file is visible at the target for a moment.
    Outcome<IoError> publish_new_anywhere();
    /// Keeps the temporary file.
    void keep() { temporary_.clear(); }

 private:
    FileDescriptor file_;
    std::filesystem::path temporary_;  // empty if there is no file to remove
    std::filesystem::path target_;
};

}  // namespace quillomar::base

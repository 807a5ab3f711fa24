#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <vector>

#include "base/clock.h"
#include "base/files.h"

/// The files in which the programs keep their state. They are replaced whole, so a reader sees the old
/// content or the new, also after a crash. Who reads one to change it holds a FileLock meanwhile.
namespace quillomar::base {

/// How far storing a file came.
struct StoreError {
    enum class Step { MakeFolder, Create, Write, Flush, Publish };
    Step step;
    std::filesystem::path path;  ///< the folder, the temporary file or the file itself
    IoError error;

    operator IoError() const { return error; }  ///< for whom it's all one how far it came
    std::string message() const { return error.message(); }
};

/// Replaces the file, or creates it with this mode (before the umask); missing folders are made for their
/// owner alone. A file for its owner alone isn't written at all where the file system keeps no permissions.
Outcome<StoreError> store_file(const std::filesystem::path& path, ByteView bytes, mode_t mode = 0600);

/// The same for what is written often and costs little to lose: it doesn't wait for the disk. After a power
/// cut the file may be the one before, or empty.
Outcome<StoreError> store_note(const std::filesystem::path& path, ByteView bytes, mode_t mode = 0600);

/// Stores a secret where nothing is yet; what is there stays, and gives AlreadyExists. On a file system
/// without hard links, which `tell_refusal` hears of, a reader may find the file half written.
Outcome<StoreError> store_new_secret(const std::filesystem::path& path, ByteView bytes,
                                     const std::function<void(const IoError&)>& tell_refusal = nullptr);

/// Removes what an interrupted store_file() left beside the file longer ago than `age`. Only who holds the
/// file's lock may take the newest too. Gives a text for each one that stays.
std::vector<std::string> remove_stale_temporaries(const std::filesystem::path& path, Duration age);

/// The same for every file in the folder.
std::vector<std::string> remove_all_stale_temporaries(const std::filesystem::path& folder, Duration age);

/// A file that is written under a temporary name and then takes its place, or goes without a trace.
class PendingFile {
 public:
    /// Creates the temporary file next to `target`, whose folder exists.
    static std::expected<PendingFile, IoError> create(const std::filesystem::path& target, mode_t mode);
    /// Takes over a file that was created at `temporary`.
    PendingFile(FileDescriptor file, std::filesystem::path temporary, std::filesystem::path target);
    PendingFile(PendingFile&&) noexcept;
    /// Removes the temporary file, unless it was published.
    ~PendingFile();

    const FileDescriptor& file() const { return file_; }
    const std::filesystem::path& temporary() const { return temporary_; }

    /// Replaces the target by what was written and flushed.
    Outcome<IoError> publish();
    /// Replaces it by what was written, and doesn't wait for the disk.
    Outcome<IoError> replace();
    /// Takes the target's place only if nothing is there, else fails with AlreadyExists.
    Outcome<IoError> publish_new();
    /// Like publish_new(), but also works on file systems without hard links, such as exFAT. On some of them,
    /// an empty file is visible at the target for a moment.
    Outcome<IoError> publish_new_anywhere();
    /// Leaves the temporary file where it is.
    void keep() { temporary_.clear(); }

 private:
    FileDescriptor file_;
    std::filesystem::path temporary_;  // empty once there is nothing to remove
    std::filesystem::path target_;
};

}  // namespace quillomar::base

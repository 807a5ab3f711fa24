#pragma once

#include <dirent.h>

#include <cstdint>
#include <expected>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/file_descriptor.h"
#include "base/io_error.h"
#include "host/files/dispatch_error.h"

namespace quillomar::host {

FileDispatchError file_dispatch_error_of(const base::IoError& error);

/// A file that is open for reading, with its size at the time when it was opened.
struct SharedFile {
    base::FileDescriptor file;
    std::uint64_t size = 0;
};

struct DirectoryEntry {
    enum class Kind : std::uint8_t { File, Directory, Other };

    std::string name;
    Kind kind = Kind::Other;
    std::uint64_t size = 0;  ///< of a file or directory
    bool read_only = false;
    std::int64_t modified_s = 0;  ///< Unix time
};

/// An open folder. Doesn't follow symbolic links, and doesn't open anything that could block.
class Directory {
 public:
    static std::expected<Directory, FileDispatchError> open(const std::filesystem::path& path);

    std::expected<Directory, FileDispatchError> open_dir(const std::string& name) const;
    std::expected<SharedFile, FileDispatchError> open_read(const std::string& name) const;

    /// Returns the next name, in the order of the file system. Returns std::nullopt at the end.
    std::expected<std::optional<std::string>, FileDispatchError> next_name();
    /// Returns std::nullopt if the entry no longer exists or can't be accessed.
    std::optional<DirectoryEntry> entry(const std::string& name) const;

    int fd() const { return ::dirfd(entries_.get()); }

 private:
    struct Close {
        void operator()(DIR* entries) const { ::closedir(entries); }
    };
    static std::expected<Directory, FileDispatchError> read(const base::FileDescriptor& folder);

    std::unique_ptr<DIR, Close> entries_;
};

/// A folder that is shared with controllers. They use paths relative to it.
class RootedDir {
 public:
    static std::expected<RootedDir, FileDispatchError> open(const std::filesystem::path& path, bool writable);

    bool writable() const { return writable_; }
    std::expected<Directory, FileDispatchError> open_dir(std::string_view path) const;
    std::expected<SharedFile, FileDispatchError> open_read(std::string_view path) const;

    /// An open folder and a name in it. A file with this name needn't exist.
    struct Place {
        Directory folder;
        std::string name;
    };
    std::expected<Place, FileDispatchError> find_place(std::string_view path) const;

 private:
    RootedDir(Directory folder, bool writable) : folder_(std::move(folder)), writable_(writable) {}

    Directory folder_;
    bool writable_;
};

}  // namespace quillomar::host

#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/bytes.h"
#include "base/result.h"
#include "base/stored_file.h"
#include "host/files/rooted_dir.h"

namespace quillomar::host {

/// A file that a controller sends into a shared folder. Until it is complete, it has the temporary name
/// `NAME.TRANSFER.part` and an extended attribute, because users can have files with such names, too.
class InboundFile {
 public:
    /// Returns true if the file has a temporary name given by this class. Always false on file systems
    /// without extended attributes.
    static bool is_partial(const Directory& folder, const std::string& name);

    /// Creates the temporary file, and reserves disk space for the whole file if the file system supports it.
    static std::expected<InboundFile, FileDispatchError> create_new(const RootedDir& root,
                                                                    std::string_view path, std::uint64_t size,
                                                                    std::uint64_t transfer_id);

    Outcome<base::IoError> write(ByteView bytes);
    /// Gives the file its final name. Never replaces an existing file. The temporary file is removed if this
    /// fails or isn't called.
    Outcome<FileDispatchError> commit();

 private:
    InboundFile(Directory folder, base::PendingFile file, std::uint64_t size)
        : folder_(std::move(folder)), file_(std::move(file)), size_(size) {}
    Outcome<FileDispatchError> reserve() const;

    Directory folder_;  // file_ uses it until it is destroyed
    base::PendingFile file_;
    std::uint64_t size_;
};

}  // namespace quillomar::host

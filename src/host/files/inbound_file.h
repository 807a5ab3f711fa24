#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/bytes.h"
#include "base/result.h"
#include "host/files/rooted_dir.h"

namespace quillomar::host {

/// A file that a controller sends into a shared folder. It lies beside its place under a temporary name,
/// `NAME.TRANSFER.part`, and takes it once it is whole. People have files with such names too, so ours carry
/// a mark.
class InboundFile {
 public:
    /// Whether a file is one under its temporary name. Never so where the file system can't hold the mark.
    static bool is_partial(const Directory& folder, const std::string& name);

    /// The disk keeps room for the whole file, and some more.
    static std::expected<InboundFile, FileDispatchError> create_new(const RootedDir& root,
                                                                    std::string_view path, std::uint64_t size,
                                                                    std::uint64_t transfer_id);
    /// Removes the temporary file, unless it was committed.
    ~InboundFile();
    InboundFile(InboundFile&&) = default;

    Outcome<base::IoError> write(ByteView bytes);
    /// Never replaces a file that is there.
    Outcome<FileDispatchError> commit();

 private:
    InboundFile(Directory folder, std::string name, std::string partial, std::uint64_t size)
        : folder_(std::move(folder)), name_(std::move(name)), partial_(std::move(partial)), size_(size) {}
    Outcome<FileDispatchError> reserve() const;

    Directory folder_;
    std::string name_;
    std::string partial_;
    std::uint64_t size_;
    base::FileDescriptor file_;
};

}  // namespace quillomar::host

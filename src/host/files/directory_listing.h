#pragma once

#include <expected>

#include "host/files/rooted_dir.h"
#include "protocol/files/file_messages.h"

namespace quillomar::host {

/// One page of a shared folder, or of all that lies below it: what fits into one message. Each page walks the
/// folder anew, so a change between two of them can shift entries.
std::expected<protocol::FileListDirResult, FileRefusal> list_directory(const RootedDir& root,
                                                                       const protocol::FileListDir& request);

}  // namespace quillomar::host

#pragma once

#include <expected>

#include "host/files/rooted_dir.h"
#include "protocol/files/file_messages.h"

namespace quillomar::host {

/// Returns one page of the content of a shared folder, or of everything below it: as many entries as fit into
/// one message. Each page reads the folder again, so changes between two pages can shift the entries.
std::expected<protocol::FileListDirResult, FileRefusal> list_directory(const RootedDir& root,
                                                                       const protocol::FileListDir& request);

}  // namespace quillomar::host

#pragma once

#include <QFuture>

#include "app/core/common/library.h"
#include "client/bridge/file_records.h"

/// Lists folders of a remote computer. Paths are relative to the folder that it shares, and have no leading
/// slash. The path of the shared folder itself is empty.
namespace quillomar::app {

inline constexpr const char* kSharedFolder = "shared";

/// Requests one page of a folder's entries. Start with offset 0, and continue with next_offset() until that
/// returns 0.
QFuture<bridge::FileListUiResult> list_remote_folder(Library& library, std::int64_t session,
                                                     const std::string& path, std::int32_t offset,
                                                     bool show_hidden);
std::int32_t next_offset(const bridge::FileListPage& page, std::int32_t offset);

bool is_folder(const bridge::FileEntryInfo& entry);
std::string path_in(const std::string& folder, const std::string& name);

/// Returns true if a local folder may have this name, which a remote computer has sent. The name must not
/// lead out of its parent folder.
bool is_safe_folder_name(const std::string& name);

}  // namespace quillomar::app

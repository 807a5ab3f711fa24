#pragma once

#include <QFuture>

#include "app/core/common/library.h"
#include "client/bridge/file_records.h"

/// The folders of a remote computer, below the one that it shares. A path has no slash in front; the shared
/// folder's own is empty.
namespace quillomar::app {

inline constexpr const char* kSharedFolder = "shared";

/// What is in a folder, page by page, from the first one's offset 0 to where next_offset() gives 0.
QFuture<bridge::FileListUiResult> list_remote_folder(Library& library, std::int64_t session,
                                                     const std::string& path, std::int32_t offset,
                                                     bool show_hidden);
std::int32_t next_offset(const bridge::FileListPage& page, std::int32_t offset);

bool is_folder(const bridge::FileEntryInfo& entry);
std::string path_in(const std::string& folder, const std::string& name);

/// Whether a folder here may have the name that a remote computer gives: it must not lead out of the one that
/// it is made in.
bool is_safe_folder_name(const std::string& name);

}  // namespace quillomar::app

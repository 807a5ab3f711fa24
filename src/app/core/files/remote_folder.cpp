#include "app/core/files/remote_folder.h"

#include <algorithm>

#include "client/bridge/calls.h"

namespace quillomar::app {

QFuture<bridge::FileListUiResult> list_remote_folder(Library& library, std::int64_t session,
                                                     const std::string& path, std::int32_t offset,
                                                     bool show_hidden) {
    constexpr std::int32_t kEntriesPerPage = 48;
    return library.ask<call::session_file_list_directory>(session, kSharedFolder, path, offset,
                                                          kEntriesPerPage, show_hidden);
}

/// An offset that doesn't increase would cause an endless loop, so it ends the list.
std::int32_t next_offset(const bridge::FileListPage& page, std::int32_t offset) {
    return page.next_offset > offset ? page.next_offset : 0;
}

bool is_folder(const bridge::FileEntryInfo& entry) {
    return entry.kind == bridge::FileEntryKindDto::Directory || entry.kind == bridge::FileEntryKindDto::Drive;
}

std::string path_in(const std::string& folder, const std::string& name) {
    return folder.empty() ? name : folder + "/" + name;
}

bool is_safe_folder_name(const std::string& name) {
    if (name.empty() || name == "." || name == "..") return false;
    return std::ranges::none_of(QString::fromStdString(name), [](QChar each) {
        return each == u'/' || each.category() == QChar::Other_Control;
    });
}

}  // namespace quillomar::app

#pragma once

#include "app/core/testing/fake_library.h"

/// Answers of the client library about files that a remote computer shares.
namespace quillomar::app::testing {

using Kind = bridge::FileEntryKindDto;

/// Returns an entry with this path.
inline bridge::FileEntryInfo entry(const std::string& path, Kind kind = Kind::File, std::int64_t size = 0) {
    return {.name = path.substr(path.rfind('/') + 1), .path = path, .kind = kind, .size_bytes = size};
}
inline bridge::FileListUiResult page(std::vector<bridge::FileEntryInfo> entries,
                                     std::int32_t next_offset = 0) {
    return {.page = bridge::FileListPage{
                .root = "shared", .path = "", .entries = std::move(entries), .next_offset = next_offset}};
}
inline bridge::FileOpenUiResult opened(bool may_browse = true, bool may_pull = true) {
    return {.info = bridge::FileOpenInfo{.list_granted = may_browse, .read_granted = may_pull}};
}
inline bridge::FileTransferStatus transfer(std::int64_t id, bridge::FileTransferStateDto state,
                                           std::int64_t done = 0, std::int64_t total = 0,
                                           std::int64_t at_ms = 0) {
    return {.transfer_id = id,
            .session_id = 7,
            .state = state,
            .bytes_done = done,
            .total_bytes = total,
            .updated_at_ms = at_ms};
}

}  // namespace quillomar::app::testing

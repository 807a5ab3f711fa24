#pragma once

#include <stop_token>

#include "host/files/rooted_dir.h"

namespace quillomar::host {

/// Removes the partial files that earlier host processes have left below a shared folder. Returns their
/// number.
std::size_t remove_stale_partials(const RootedDir& root, const std::stop_token& stop);

}  // namespace quillomar::host

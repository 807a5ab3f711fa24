#pragma once

#include <stop_token>

#include "host/files/rooted_dir.h"

namespace quillomar::host {

/// Removes what hosts that ended in the middle of a transfer have left below a shared folder: partial files
/// of theirs that nobody has written to for a while. Returns how many there were.
std::size_t remove_stale_partials(const RootedDir& root, const std::stop_token& stop);

}  // namespace quillomar::host

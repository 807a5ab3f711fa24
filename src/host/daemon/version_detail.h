#pragma once

#include <string>

namespace quillomar::host {

/// Returns the output of `version-detail`: a table with this build, the host's identity file, and the
/// registration and trust state of the running daemon.
std::string version_detail_text();

}  // namespace quillomar::host

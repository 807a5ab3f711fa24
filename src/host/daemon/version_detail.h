#pragma once

#include <string>

namespace quillomar::host {

/// The table of `version-detail`: this build, the host's identity file, and what the running daemon says of
/// its registration and trust.
std::string version_detail_text();

}  // namespace quillomar::host

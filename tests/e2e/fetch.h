#pragma once

#include <filesystem>
#include <string>

#include "client/live/session.h"

namespace quillomar::e2e {

/// Fetches a file of the host's shared folder, or a folder with all that is in it, into a folder here. The
/// error is a text.
Outcome<std::string> fetch(client::Session& session, const std::string& path,
                           const std::filesystem::path& into);

}  // namespace quillomar::e2e

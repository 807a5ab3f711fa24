#pragma once

#include <filesystem>
#include <string>

#include "client/session/session.h"

namespace quillomar::e2e {

/// Downloads a file or a folder with its contents from the host's shared folder. Errors are messages for the
/// log.
Outcome<std::string> fetch(client::Session& session, const std::string& path,
                           const std::filesystem::path& into);

}  // namespace quillomar::e2e

#pragma once

#include <expected>
#include <memory>
#include <string>

#include "host/admission/host_admission.h"
#include "host/files/rooted_dir.h"

namespace quillomar::host {

/// Permissions of a controller for the host's files. By default, it has none.
struct FileAccess {
    std::string token;  ///< name that controllers use for the shared folder
    std::shared_ptr<const RootedDir> root;
    bool write_allowed = false;
    bool inbound_accept = false;  ///< the host accepts files without asking its user

    /// Reads the permissions from environment variables: QUILLOMAR_FILE_ROOT names the shared folder, and
    /// QUILLOMAR_FILE_CONTROLLERS lists the keys of the controllers that can read it. Controllers that aren't
    /// listed have no permissions, which isn't an error. Errors are messages for the log.
    static std::expected<FileAccess, std::string> from_environment(const AdmissionIdentity& controller);

    bool may_write() const { return root && root->writable() && write_allowed && inbound_accept; }
};

}  // namespace quillomar::host

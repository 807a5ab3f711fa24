#pragma once

#include <expected>
#include <memory>
#include <string>

#include "host/admission/host_admission.h"
#include "host/files/rooted_dir.h"

namespace quillomar::host {

/// What a controller may do with the host's files. Without a folder that is shared with it: nothing.
struct FileAccess {
    std::string token;  ///< by which controllers name the folder
    std::shared_ptr<const RootedDir> root;
    bool write_allowed = false;
    bool inbound_accept = false;  ///< the host takes files without asking anybody

    /// As the environment has it: QUILLOMAR_FILE_CONTROLLERS lists the keys of those who may read,
    /// QUILLOMAR_FILE_ROOT names the folder. The error is a text; a controller that isn't listed gets none.
    static std::expected<FileAccess, std::string> from_environment(const AdmissionIdentity& controller);

    bool may_write() const { return root && root->writable() && write_allowed && inbound_accept; }
};

}  // namespace quillomar::host

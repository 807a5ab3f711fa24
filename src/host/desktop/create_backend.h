#pragma once

#include <expected>
#include <memory>
#include <string>
#include <string_view>

#include "host/desktop/platform_backend.h"

namespace quillomar::host {

/// The kinds of desktop that the daemon can share.
enum class BackendKind : std::uint8_t { Mock, RealMacos, RealWindows, RealLinux };

/// Returns the name that the command line prints.
std::string_view display_name(BackendKind kind);

/// Creates a desktop for one session. If this system doesn't support the kind, the error names the systems
/// that do.
std::expected<std::shared_ptr<PlatformBackend>, std::string> create_backend(BackendKind kind);

struct PermissionRequestResult {
    bool screen = false;
    bool accessibility = false;  ///< permission to inject input
    bool input_monitoring = false;
};
/// Asks the user for the permissions that a session needs, on systems that require this.
PermissionRequestResult request_macos_permissions();

}  // namespace quillomar::host

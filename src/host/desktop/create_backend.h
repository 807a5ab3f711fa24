#pragma once

#include <expected>
#include <memory>
#include <string>
#include <string_view>

#include "host/desktop/platform_backend.h"

namespace quillomar::host {

/// The desktop that the daemon is asked to share.
enum class BackendKind : std::uint8_t { Mock, RealMacos, RealWindows, RealLinux };

/// The name that the command line prints for it.
std::string_view display_name(BackendKind kind);

/// A desktop of one session's own; the error says on which systems that kind would work.
std::expected<std::shared_ptr<PlatformBackend>, std::string> create_backend(BackendKind kind);

struct PermissionRequestResult {
    bool screen = false;
    bool accessibility = false;  ///< posting input
    bool input_monitoring = false;
};
/// Asks the person for everything that a session needs, where the system asks for such things.
PermissionRequestResult request_macos_permissions();

}  // namespace quillomar::host

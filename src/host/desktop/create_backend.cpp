#include "host/desktop/create_backend.h"

#include "host/desktop/desktop_backend.h"
#include "host/desktop/mock_backend.h"

namespace quillomar::host {

std::string_view display_name(BackendKind kind) {
    switch (kind) {
        case BackendKind::Mock: return "MockBackend";
        case BackendKind::RealMacos: return "MacOsBackend(ScreenCaptureKit+CGEvent)";
        case BackendKind::RealWindows: return "WindowsBackend(DXGI Desktop Duplication+SendInput)";
        case BackendKind::RealLinux: return "LinuxBackend(X11 GetImage+XTEST)";
    }
    return {};
}

std::expected<std::shared_ptr<PlatformBackend>, std::string> create_backend(BackendKind kind) {
    switch (kind) {
        case BackendKind::Mock: return std::make_shared<MockBackend>();
        case BackendKind::RealMacos:
        case BackendKind::RealLinux: return std::make_shared<DesktopBackend>(platform::own_desktop());
        case BackendKind::RealWindows: break;
    }
    return fail(std::string("real Windows backend is only available on Windows hosts"));
}

PermissionRequestResult request_macos_permissions() {
    const platform::Desktop desktop = platform::own_desktop();
    const bool input = desktop.input->permitted();
    return {.screen = desktop.screens->permitted(), .accessibility = input, .input_monitoring = input};
}

}  // namespace quillomar::host

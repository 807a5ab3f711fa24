#include "host/video/capture_restarts.h"

namespace quillomar::host {

bool is_desktop_loss(const std::optional<platform::CaptureError>& error) {
    if (error && std::holds_alternative<platform::capture_error::DeviceUnavailable>(*error)) return true;
    const auto* os_error = error ? std::get_if<platform::capture_error::OsError>(&*error) : nullptr;
    if (!os_error) return false;
    switch (static_cast<std::uint32_t>(os_error->code)) {
        // Windows reports these while a secure desktop is shown, or when the user's session is disconnected.
        case 0x80070005:
        case 0x887A0026:
        case 0x887A0028: return true;
        default: return false;
    }
}

void CaptureRestarts::frame_taken(Instant now) {
    if (in_a_row_ == 0) return;
    if (!run_start_ || now - last_frame_ > 3s) run_start_ = now;
    last_frame_ = now;
    if (now - *run_start_ < 30s) return;
    in_a_row_ = 0;
    run_start_.reset();
}

}  // namespace quillomar::host

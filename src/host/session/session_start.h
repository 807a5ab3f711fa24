#pragma once

#include <cstdint>
#include <expected>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "base/clock.h"
#include "host/admission/client_hello_gate.h"
#include "host/admission/host_admission.h"
#include "host/admission/host_trust.h"
#include "host/desktop/display_modes.h"
#include "host/desktop/platform_backend.h"
#include "host/desktop/sound_stamp.h"
#include "host/link/attach_deadline.h"
#include "host/passwords/auth_throttle.h"
#include "host/session/plain_link.h"
#include "host/session/replacement_attempts.h"
#include "host/session/worker_event.h"
#include "host/trust/host_identity.h"
#include "host/video/spare_encoder.h"
#include "platform/clipboard.h"

namespace quillomar::host {

/// What a session is started with. The daemon fills the first part.
struct SessionStartContext {
    std::uint64_t connection_id = 0;  ///< of this host; a ClientHello for another one is refused
    std::shared_ptr<HostAdmission> admission;
    // These are the daemon's, shared by all its sessions. A relay's TCP connection has a gate of its own.
    std::shared_ptr<ClientHelloGate> gate = std::make_shared<ClientHelloGate>(base::monotonic_now());
    std::shared_ptr<WorkerEvents> events = std::make_shared<WorkerEvents>();
    std::shared_ptr<SpareEncoder> encoders = std::make_shared<SpareEncoder>();
    std::shared_ptr<AuthThrottle> passwords = std::make_shared<AuthThrottle>();
    std::shared_ptr<ReplacementAttempts> replacements = std::make_shared<ReplacementAttempts>();

    /// Each is the address of all who come by way of that relay.
    std::vector<base::SocketAddress> relays = {};

    /// Of a session that comes over a relay's TCP connection.
    std::shared_ptr<const AttachedSession> attach = nullptr;

    /// Called once, on the session's own thread. The error ends the session.
    std::function<std::expected<std::shared_ptr<PlatformBackend>, std::string>()> create_backend;
    bool real_desktop = false;  ///< not the mock: worth a notice, and sound
    /// Of the process. Here: one without a display that could change.
    std::shared_ptr<DisplayModeSwitch> display_modes =
        std::make_shared<DisplayModeSwitch>(nullptr, std::nullopt);
    /// Tells whoever sits at the host that it is controlled, for as long as the result is kept, and that it
    /// sends sound, when that is noted there. Absent: nobody is told.
    std::function<std::shared_ptr<SoundStamp>(const AdmissionIdentity& controller)> announce = nullptr;

    /// Wakes the displays, and keeps them awake for as long as the result is kept. Absent: they sleep as they
    /// like.
    std::function<std::shared_ptr<void>()> keep_awake = nullptr;

    /// What people copy and paste on the host. Absent: it isn't shared.
    std::function<std::expected<std::shared_ptr<platform::Clipboard>, CaptureError>()> open_clipboard =
        nullptr;

    Duration client_auth_wait = PlainLink::kClientAuthWait;
    Duration inactivity_limit = 30s;  ///< without any frame that the controller must have sent
    std::uint64_t relay_backlog_cap = 4 * 1024 * 1024;  ///< in bytes, on a relay stream

    // Asked anew at each handshake; tests say otherwise.
    std::function<std::expected<transport::DeviceIdentity, std::string>()> identity = load_host_identity;
    TrustLookup trust = recent_trust();
};

}  // namespace quillomar::host

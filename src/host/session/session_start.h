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
#include "host/desktop/audio_activity.h"
#include "host/desktop/display_modes.h"
#include "host/desktop/platform_backend.h"
#include "host/link/attach_deadline.h"
#include "host/passwords/auth_throttle.h"
#include "host/session/replacement_attempts.h"
#include "host/session/unencrypted_link.h"
#include "host/session/worker_event.h"
#include "host/trust/host_identity.h"
#include "host/video/spare_encoder.h"
#include "platform/clipboard.h"

namespace quillomar::host {

/// Parameters of a new session.
struct SessionStartContext {
    std::uint64_t connection_id = 0;  ///< id of this host; a ClientHello for another one is refused
    std::shared_ptr<HostAdmission> admission;
    // Shared by all sessions of the daemon, except that each relay's TCP connection has its own gate.
    std::shared_ptr<ClientHelloGate> gate = std::make_shared<ClientHelloGate>(base::monotonic_now());
    std::shared_ptr<WorkerEvents> events = std::make_shared<WorkerEvents>();
    std::shared_ptr<SpareEncoder> encoders = std::make_shared<SpareEncoder>();
    std::shared_ptr<AuthThrottle> passwords = std::make_shared<AuthThrottle>();
    std::shared_ptr<ReplacementAttempts> replacements = std::make_shared<ReplacementAttempts>();

    /// Addresses of the relays. All controllers that connect through a relay have its address.
    std::vector<base::SocketAddress> relays = {};

    /// Set if the session uses a relay's TCP connection.
    std::shared_ptr<const AttachedSession> attach = nullptr;

    /// Called once, on the session's thread. An error ends the session.
    std::function<std::expected<std::shared_ptr<PlatformBackend>, std::string>()> create_backend;
    bool real_desktop = false;  ///< false for the mock backend
    /// Shared by the whole process. By default, display modes can't be changed.
    std::shared_ptr<DisplayModeSwitch> display_modes =
        std::make_shared<DisplayModeSwitch>(nullptr, std::nullopt);
    /// Notifies the local user that the host is being controlled, until the returned object is released. The
    /// session records in that object when it sends audio. Optional.
    std::function<std::shared_ptr<AudioActivity>(const AdmissionIdentity& controller)> announce = nullptr;

    /// Wakes the displays, and keeps them awake until the returned object is released. Optional.
    std::function<std::shared_ptr<void>()> keep_awake = nullptr;

    /// Opens the host's clipboard. If this isn't set, the clipboard isn't shared.
    std::function<std::expected<std::shared_ptr<platform::Clipboard>, CaptureError>()> open_clipboard =
        nullptr;

    /// Returns true if the user has turned off remote control, which ends the daemon and its sessions.
    std::function<bool()> is_remote_control_off = [] { return false; };

    Duration client_auth_wait = UnencryptedLink::kClientAuthWait;
    /// Maximum time without a frame from the controller. Controllers and relays expect the same limit; see
    /// "If the connection is lost" in docs/design.md.
    Duration inactivity_limit = 30s;
    /// Maximum number of bytes queued for a relay's TCP connection.
    std::uint64_t relay_backlog_cap = 4 * 1024 * 1024;

    // Called again for each handshake. Tests replace these functions.
    std::function<std::expected<transport::DeviceIdentity, std::string>()> identity = load_host_identity;
    TrustLookup trust = cached_trust_lookup();
};

}  // namespace quillomar::host

#pragma once

#include "host/relays/admission_material_table.h"
#include "host/relays/relay_clock.h"
#include "host/relays/relay_state_files.h"
#include "host/session/session_start.h"

namespace quillomar::host {

/// The state that all TCP connections to relays share.
struct AttachContext {
    std::shared_ptr<const transport::DeviceIdentity> host;
    std::shared_ptr<AdmissionMaterialTable> materials;
    SessionStartContext session;  ///< settings for each new session

    std::shared_ptr<RelayClock> clock = std::make_shared<RelayClock>();
    std::shared_ptr<PersistentNonce> nonces = std::make_shared<PersistentNonce>(PersistentNonce::kAttaches);

    /// Stopped when the daemon shuts down. Sessions then send a last message, and no new ones start.
    std::stop_token end;
    /// Number of connections that are currently served.
    std::shared_ptr<base::Guarded<std::size_t>> open = std::make_shared<base::Guarded<std::size_t>>();

    std::uint64_t connection_id() const { return session.connection_id; }
};

}  // namespace quillomar::host

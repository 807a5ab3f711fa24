#pragma once

#include "host/relays/material_table.h"
#include "host/relays/relay_clock.h"
#include "host/relays/relay_state_files.h"
#include "host/session/session_start.h"

namespace quillomar::host {

/// What all TCP connections to relays have in common.
struct AttachContext {
    std::shared_ptr<const transport::DeviceIdentity> host;
    std::shared_ptr<MaterialTable> materials;
    SessionStartContext session;  ///< with which each session is started

    std::shared_ptr<RelayClock> clock = std::make_shared<RelayClock>();
    std::shared_ptr<KeptNonce> nonces = std::make_shared<KeptNonce>(KeptNonce::kAttaches);

    /// Comes when the daemon ends: sessions say goodbye, and nothing begins any more.
    std::stop_token end;
    /// The connections that are served.
    std::shared_ptr<base::Guarded<std::size_t>> open = std::make_shared<base::Guarded<std::size_t>>();

    std::uint64_t connection_id() const { return session.connection_id; }
};

}  // namespace quillomar::host

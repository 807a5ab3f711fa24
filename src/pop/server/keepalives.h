#pragma once

#include "pop/server/registrations.h"
#include "protocol/relay/relay_keepalive.h"

namespace quillomar::pop {

/// Processes the keepalives with which registered hosts confirm their address. Keepalives aren't answered.
class Keepalives {
 public:
    Keepalives(const ControlContext& context, RegisteredHosts& hosts) : context_(context), hosts_(hosts) {}

    /// Returns false for messages of other types.
    bool handle(const HostMessage& message);

 private:
    /// Returns an empty string if the host's route was refreshed, otherwise the reason for the rejection.
    std::string accept(const HostMessage& message, const protocol::RelayKeepalive& keepalive, bool version_3);
    /// Returns true if the log has already reported that this host's keepalives are rejected.
    bool was_already_logged(std::uint64_t connection_id);

    const ControlContext& context_;
    RegisteredHosts& hosts_;
};

}  // namespace quillomar::pop

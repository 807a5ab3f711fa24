#pragma once

#include "pop/serve/registrations.h"
#include "protocol/relay/relay_keepalive.h"

namespace quillomar::pop {

/// Deals with keepalives, by which registered hosts confirm the address that the relay told them. They get no
/// answer.
class Keepalives {
 public:
    Keepalives(const ControlContext& context, RegisteredHosts& hosts) : context_(context), hosts_(hosts) {}

    /// False for a message of another kind.
    bool handle(const HostMessage& message);

 private:
    /// Empty when the host's route is refreshed; else why not.
    std::string accept(const HostMessage& message, const protocol::RelayKeepalive& keepalive, bool version_3);
    /// Whether the log needn't tell again that the host's keepalives are refused.
    bool is_old_news(std::uint64_t connection_id);

    const ControlContext& context_;
    RegisteredHosts& hosts_;
};

}  // namespace quillomar::pop

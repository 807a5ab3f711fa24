#pragma once

#include "base/guarded.h"
#include "base/udp_socket.h"
#include "pop/admission/pushed_materials.h"
#include "pop/client_grants.h"
#include "pop/federation_port.h"
#include "pop/host_bindings.h"
#include "pop/reporter_port.h"
#include "pop/server/relay_table.h"
#include "pop/server/settings.h"
#include "pop/tcp_port.h"

namespace quillomar::pop {

/// Objects that the parts of the control loop share with each other, and with the rest of the server.
struct ControlContext {
    const ServeSettings& settings;
    const base::UdpSocket& socket;
    base::Guarded<RelayTable>& relay;
    HostBindings& bindings;
    ClientGrants& grants;
    TcpRelay& tcp;
    Federation& federation;
    PushedMaterials& materials;
    Admission& admission;
    Reporter& reporter;

    /// Sends an answer. If that fails, logs `<what> to <target> dropped: <error>`.
    void answer(std::string_view what, ByteView datagram, const base::SocketAddress& target) const;
};

}  // namespace quillomar::pop

#pragma once

#include "base/testing/loopback.h"
#include "pop/server/control_context.h"

namespace quillomar::testing {

/// The state of a relay without its threads, for tests of a single part.
template <typename FederationType = pop::Federation, typename ReporterType = pop::Reporter>
struct RelayState {
    pop::ServeSettings settings;
    const base::UdpSocket socket = loopback_socket();
    base::Guarded<pop::RelayTable> table{pop::RelayTable(10)};
    pop::HostBindings bindings;
    pop::ClientGrants grants;
    pop::TcpRelay tcp;
    FederationType federation;
    pop::PushedMaterials materials;
    pop::Admission admission;
    ReporterType reporter;
    const pop::ControlContext context{settings, socket,     table,     bindings,  grants,
                                      tcp,      federation, materials, admission, reporter};
};

}  // namespace quillomar::testing

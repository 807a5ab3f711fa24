#pragma once

#include <cstdint>
#include <variant>

#include "base/channel.h"
#include "base/socket_address.h"
#include "host/admission/host_admission.h"

namespace quillomar::host {

/// Events of a running session that the daemon needs to route frames and ClientHellos.
namespace worker_event {

/// The controller is admitted, and its video starts.
struct Streaming {
    AdmissionId admission;
    base::SocketAddress worker;  ///< source of the session's first ClientHello, which identifies the session
    std::uint64_t connection_id;
    AdmissionIdentity identity;
};
/// The controller has proved that it uses another address now.
struct PathConfirmed {
    AdmissionId admission;
    base::SocketAddress worker;
    base::SocketAddress new_source;
    std::uint64_t connection_id;
};

/// The session has ended. Its resources are still being released.
struct Ending {
    base::SocketAddress worker;
};

}  // namespace worker_event

using WorkerEvent = std::variant<worker_event::Streaming, worker_event::PathConfirmed, worker_event::Ending>;
using WorkerEvents = base::Channel<WorkerEvent>;

}  // namespace quillomar::host

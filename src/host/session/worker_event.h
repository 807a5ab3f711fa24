#pragma once

#include <cstdint>
#include <variant>

#include "base/channel.h"
#include "base/socket_address.h"
#include "host/admission/host_admission.h"

namespace quillomar::host {

/// What the daemon must know of a running session, to route frames and ClientHellos.
namespace worker_event {

/// The controller is admitted and gets its first pictures.
struct Streaming {
    AdmissionId admission;
    base::SocketAddress worker;  ///< where the session's first ClientHello came from: it is routed by that
    std::uint64_t connection_id;
    AdmissionIdentity identity;
};
/// The controller has shown itself at another address.
struct PathConfirmed {
    AdmissionId admission;
    base::SocketAddress worker;
    base::SocketAddress new_source;
    std::uint64_t connection_id;
};

/// The session is over; what it used is still being released.
struct Ending {
    base::SocketAddress worker;
};

}  // namespace worker_event

using WorkerEvent = std::variant<worker_event::Streaming, worker_event::PathConfirmed, worker_event::Ending>;
using WorkerEvents = base::Channel<WorkerEvent>;

}  // namespace quillomar::host

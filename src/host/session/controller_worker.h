#pragma once

#include <expected>
#include <memory>
#include <string>

#include "base/thread.h"
#include "host/link/host_socket.h"
#include "host/session/session_start.h"
#include "host/video/stream_statistics.h"

namespace quillomar::host {

/// Serves one controller until its session ends. The first frame from `listener` must be its ClientHello.
SessionOutcome controller_worker(HostSocket& listener, const SessionStartContext& context);

/// Runs controller_worker() on a separate thread.
class ControllerWorker {
 public:
    /// Ends the process if the thread can't be started.
    static ControllerWorker spawn(HostSocket listener, SessionStartContext context);

    bool finished() const { return thread_.finished(); }
    /// Blocks until the session has ended. Must be called only once.
    SessionOutcome join();

 private:
    ControllerWorker() = default;

    /// Used by the thread until it ends.
    std::shared_ptr<SessionOutcome> outcome_ = std::make_shared<SessionOutcome>();
    base::Thread thread_;
};

}  // namespace quillomar::host

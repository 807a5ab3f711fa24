#pragma once

#include <expected>
#include <memory>
#include <string>

#include "base/thread.h"
#include "host/link/host_socket.h"
#include "host/session/session_start.h"
#include "host/video/stream_statistics.h"

namespace quillomar::host {

/// Serves one controller, from its ClientHello, which the listener must give first, until its session ends.
SessionOutcome controller_worker(HostSocket& listener, const SessionStartContext& context);

/// The same on a thread of its own.
class ControllerWorker {
 public:
    /// A thread that can't be started ends the process.
    static ControllerWorker spawn(HostSocket listener, SessionStartContext context);

    bool finished() const { return thread_.finished(); }
    /// Waits for the end. Once only.
    SessionOutcome join();

 private:
    ControllerWorker() = default;

    /// The thread's until it ends.
    std::shared_ptr<SessionOutcome> outcome_ = std::make_shared<SessionOutcome>();
    base::Thread thread_;
};

}  // namespace quillomar::host

#pragma once

#include <expected>
#include <future>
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
    SessionOutcome join() { return outcome_.get(); }

 private:
    ControllerWorker(base::Thread thread, std::future<SessionOutcome> outcome)
        : thread_(std::move(thread)), outcome_(std::move(outcome)) {}

    base::Thread thread_;
    std::future<SessionOutcome> outcome_;
};

}  // namespace quillomar::host

#pragma once

#include <cstdint>
#include <expected>
#include <future>
#include <string>

#include "base/thread.h"
#include "host/link/host_socket.h"
#include "host/session/session_start.h"

namespace quillomar::host {

/// What a session that came to stream has done.
struct StreamSummary {
    std::string end_reason;
    std::uint64_t frames_sent = 0;
    std::uint64_t wire_bytes = 0;
    std::uint64_t average_encode_us = 0;
    std::uint64_t longest_encode_us = 0;
};
using SessionOutcome = std::expected<StreamSummary, std::string>;  ///< the error is a text for the log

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

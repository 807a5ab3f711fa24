#pragma once

#include <cstdint>
#include <memory>
#include <unordered_map>
#include <vector>

#include "base/rate_limited_log.h"
#include "base/rate_limits.h"
#include "host/session/controller_worker.h"

namespace quillomar::host {

/// The running sessions of the daemon's socket, by the address from which each was started.
class ControllerWorkers {
 public:
    static constexpr std::size_t kMaxQueued = 2048;  ///< frames per session

    ControllerWorkers() = default;
    ControllerWorkers(ControllerWorkers&&) = default;
    /// Ends all sessions and blocks until they have ended.
    ~ControllerWorkers();

    /// Starts a session with its first frame, a ClientHello. The session sends through `socket`.
    void spawn(const std::shared_ptr<base::UdpSocket>& socket, ReceivedFrame client_hello,
               SessionStartContext context);
    /// Doesn't block. Drops the frame if the session's queue is full.
    void forward_to_worker(const base::SocketAddress& worker, ReceivedFrame frame);
    /// Returns the frames that a session has left unread when it ended.
    std::vector<ReceivedFrame> take_unread(const base::SocketAddress& worker);

    struct Ended {
        std::vector<base::SocketAddress> workers;
        std::vector<ReceivedFrame> unread;
    };
    /// Removes the sessions that have ended, and logs their results.
    Ended remove_ended(base::RateLimitedLog& unauthenticated_log, Instant now);

    /// Requests this session to end. Doesn't block.
    void close(const base::SocketAddress& worker);
    /// Requests all sessions to end. Doesn't block.
    void close();
    bool empty() const { return workers_.empty(); }

 private:
    struct Running {
        std::shared_ptr<RouterInbox> inbox;
        ControllerWorker worker;
    };
    std::unordered_map<base::SocketAddress, Running> workers_;
    base::LogEveryN dropped_{1000};
};

}  // namespace quillomar::host

#pragma once

#include <cstdint>
#include <memory>
#include <unordered_map>
#include <vector>

#include "base/peer_log.h"
#include "base/rate_limits.h"
#include "host/session/controller_worker.h"

namespace quillomar::host {

/// The sessions that run on the daemon's socket, each by the address that it was started for.
class ControllerWorkers {
 public:
    static constexpr std::size_t kMostQueued = 2048;  ///< frames that wait for one session

    ControllerWorkers() = default;
    ControllerWorkers(ControllerWorkers&&) = default;
    /// Ends them and waits for that.
    ~ControllerWorkers();

    /// Starts a session with its first frame, a ClientHello. It answers through `socket`.
    void spawn(std::shared_ptr<base::UdpSocket> socket, ReceivedFrame client_hello,
               SessionStartContext context);
    /// Never waits: a session that doesn't keep up loses the frame.
    void forward_to_worker(const base::SocketAddress& worker, ReceivedFrame frame);
    /// What has come for a session that is over.
    std::vector<ReceivedFrame> take_unread(const base::SocketAddress& worker);

    struct Ended {
        std::vector<base::SocketAddress> workers;
        std::vector<ReceivedFrame> unread;
    };
    /// Removes the sessions that have ended and logs how.
    Ended reap(base::PeerLog& strangers, Instant now);

    /// Tells all sessions to end.
    void close();
    bool empty() const { return workers_.empty(); }

 private:
    struct Running {
        std::shared_ptr<RouterInbox> inbox;
        ControllerWorker worker;
    };
    std::unordered_map<base::SocketAddress, Running> workers_;
    base::RareLogLine dropped_{1000};
};

}  // namespace quillomar::host

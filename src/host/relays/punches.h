#pragma once

#include <memory>
#include <vector>

#include "base/channel.h"
#include "base/thread.h"
#include "base/udp_socket.h"
#include "host/relays/pop_entry.h"
#include "protocol/frame.h"
#include "protocol/relay/punch_instruction.h"

namespace quillomar::host {

/// Checks a relay's request to open a direct path to a controller. Returns the controller's address, or the
/// reason why the request is invalid.
std::expected<base::SocketAddress, std::string> check_punch_frame(const protocol::Frame& frame,
                                                                  std::uint64_t connection_id,
                                                                  const PopEntry& pop, std::uint64_t now_us);

/// Schedules the empty datagrams for hole punching. Each controller gets a burst of 20 seconds.
class PunchSchedule {
 public:
    struct Ended {
        base::SocketAddress client;
        std::uint32_t sent;
    };

    /// Starts a burst. Returns the reason if it is refused.
    Outcome<std::string_view> add(const base::SocketAddress& client, Instant now);
    /// Returns the controllers to which a datagram must be sent now.
    std::vector<base::SocketAddress> due(Instant now);
    Instant next_due() const;
    std::vector<Ended> take_ended(Instant now);
    void drop(const base::SocketAddress& client);

 private:
    struct Burst {
        base::SocketAddress client;
        Instant started;
        Instant next;
        Duration pause;
        std::uint32_t sent = 0;
    };
    std::vector<Burst> bursts_;
    std::vector<Instant> recent_;  // start times of the bursts in the last minute
};

/// Sends datagrams to controllers from the daemon's own socket. This opens the NAT or firewall for the
/// controllers' datagrams.
class HolePuncher {
 public:
    HolePuncher(std::shared_ptr<base::UdpSocket> socket, std::uint64_t connection_id);

    /// Doesn't block.
    void schedule_punch(const base::SocketAddress& client);

 private:
    void run(const std::stop_token& stop);
    void begin(PunchSchedule& schedule, const base::SocketAddress& client) const;
    void send(PunchSchedule& schedule, const base::SocketAddress& client) const;

    const std::shared_ptr<base::UdpSocket> socket_;
    const std::string cid_;
    base::Channel<base::SocketAddress> requested_{64};
    base::Thread thread_;
};

}  // namespace quillomar::host

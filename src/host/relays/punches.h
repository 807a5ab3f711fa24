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

/// Whose direct way to the host a relay wants opened; the error says why the instruction doesn't count.
std::expected<base::SocketAddress, std::string> check_punch_frame(const protocol::Frame& frame,
                                                                  std::uint64_t connection_id,
                                                                  const PopEntry& pop, std::uint64_t now_us);

/// Which controllers get how many empty datagrams, and when: a burst of 20 seconds for each.
class PunchSchedule {
 public:
    struct Ended {
        base::SocketAddress client;
        std::uint32_t sent;
    };

    /// The error says why there is no burst for this one.
    Outcome<std::string_view> add(const base::SocketAddress& client, Instant now);
    /// Those to send a datagram to now.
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
    std::vector<Instant> recent_;  // when bursts began, in the last minute
};

/// Sends datagrams to controllers from the daemon's own socket, so that the network lets theirs in.
class Punches {
 public:
    Punches(std::shared_ptr<base::UdpSocket> socket, std::uint64_t connection_id);

    /// Never waits.
    void schedule_punch(const base::SocketAddress& client);

 private:
    void run(const std::stop_token& stop);
    void begin(PunchSchedule& schedule, const base::SocketAddress& client) const;
    void send(PunchSchedule& schedule, const base::SocketAddress& client) const;

    const std::shared_ptr<base::UdpSocket> socket_;
    const std::string cid_;
    base::Channel<base::SocketAddress> wanted_{64};
    base::Thread thread_;
};

}  // namespace quillomar::host

#pragma once

#include <map>

#include "base/late_writer.h"
#include "base/rate_limits.h"
#include "base/repeated_line.h"
#include "host/relays/host_voice.h"
#include "host/relays/pop_entry.h"
#include "host/relays/relay_state_files.h"
#include "protocol/relay/relay_keepalive.h"

namespace quillomar::host {

/// From where this computer talks to the peer; nothing while it can't.
std::optional<base::IpAddress> outbound_ip(const base::SocketAddress& peer);
/// The same on this computer's own network; nothing where it has none.
std::optional<base::SocketAddress> local_outbound_addr(const base::SocketAddress& peer, std::uint16_t port);

/// Tells each relay where the host can be reached: at the address from which the relay has seen it. Belongs
/// to the daemon's receive loop.
class RelayPresence {
 public:
    RelayPresence(HostVoice& voice, std::uint16_t local_port);

    /// One echo a second counts for each relay, as the host tells all of them where it is after each. True
    /// for one that comes sooner: the newest of these waits until take_held().
    bool holds_back(const ReceivedFrame& received, const PopEntry* pop, Instant now);
    std::optional<ReceivedFrame> take_held(Instant now);

    /// A relay's signed word about where it sees the host. The error, a line for the log, says why it doesn't
    /// count.
    Outcome<std::string> on_echo(const ReceivedFrame& received, const PopEntry* pop, Instant now);

    /// Sends a keepalive to all relays that have seen the host.
    void send_keepalives(const std::vector<PopEntry>& pops, Instant now);

    /// Whether controllers find the host there.
    bool relay_live(const std::string& region, Instant now) const;
    std::optional<std::uint64_t> last_echo_at_ms(const std::string& region) const;
    /// Logs which relays don't know that the host lives.
    void warn_of_dead(const std::vector<PopEntry>& pops, Instant now);

 private:
    struct Relay {
        protocol::ObservedAddrEcho echo;
        Instant echoed_at;
        std::optional<Instant> keepalive_at = {};
        std::optional<ReceivedFrame> held = {};
    };
    Outcome<std::string> check_pop_echo(const protocol::ObservedAddrEcho& echo, const PopEntry& pop,
                                        Instant now);
    void send_keepalive(const PopEntry& pop, Relay& relay, Instant now);

    HostVoice& voice_;
    const std::uint16_t local_port_;
    std::map<std::string, Relay> relays_;
    /// In the name of each relay, whose address anyone can write. To check them takes a hundredth of the
    /// time.
    base::ShareLimiter<std::string> forgeries_{100};
    PopEchoReplayFile watermarks_;
    base::LateWriter writer_;  // of these
    base::RepeatedLine log_;
};

}  // namespace quillomar::host

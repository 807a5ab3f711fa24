#pragma once

#include <map>

#include "base/background_writer.h"
#include "base/duplicate_log_filter.h"
#include "base/rate_limits.h"
#include "host/relays/pop_entry.h"
#include "host/relays/relay_message_sender.h"
#include "host/relays/relay_state_files.h"
#include "protocol/relay/relay_keepalive.h"

namespace quillomar::host {

/// Like base::outbound_ip(), but only returns addresses of private networks. `port` is added to the result.
std::optional<base::SocketAddress> local_outbound_addr(const base::SocketAddress& peer, std::uint16_t port);

/// Reports to each relay the address at which controllers can reach the host. This is the address from which
/// the relay receives the host's messages, and which it sends back in signed echoes. Not thread-safe. Use
/// only in the daemon's receive loop.
class RelayPresence {
 public:
    RelayPresence(RelayMessageSender& sender, std::uint16_t local_port);

    /// Limits echoes to one per second and relay, because the host answers each with keepalives to all
    /// relays. Returns true if the echo arrived too soon. The newest such echo is kept for
    /// take_deferred_echo().
    bool defer_echo(const ReceivedFrame& received, const PopEntry* pop, Instant now);
    std::optional<ReceivedFrame> take_deferred_echo(Instant now);

    /// Handles a relay's signed echo with the host's address. If it is rejected, the error is a line for the
    /// log.
    Outcome<std::string> on_echo(const ReceivedFrame& received, const PopEntry* pop, Instant now);

    /// Sends a keepalive to all relays that have reported the host's address.
    void send_keepalives(const std::vector<PopEntry>& pops, Instant now);

    /// Returns true if controllers can find the host through this relay.
    bool relay_live(const std::string& region, Instant now) const;
    std::optional<std::uint64_t> last_echo_at_ms(const std::string& region) const;
    /// Logs the relays that don't have a current address of the host.
    void log_dead_relays(const std::vector<PopEntry>& pops, Instant now);

 private:
    struct Relay {
        protocol::ObservedAddrEcho echo;
        Instant echoed_at;
        std::optional<Instant> keepalive_at = {};
        std::optional<ReceivedFrame> deferred = {};
    };
    Outcome<std::string> check_pop_echo(const protocol::ObservedAddrEcho& echo, const PopEntry& pop,
                                        Instant now);
    void send_keepalive(const PopEntry& pop, Relay& relay, Instant now);

    RelayMessageSender& sender_;
    const std::uint16_t local_port_;
    std::map<std::string, Relay> relays_;
    /// Limits forged echoes per relay, because any computer can send them with the relay's address. Verifying
    /// them takes up to 1% of the time.
    base::PerKeyRateLimiter<std::string> forgeries_{100};
    PopEchoReplayFile watermarks_;
    base::BackgroundWriter writer_;  // saves `watermarks_`
    base::DuplicateLogFilter log_;
};

}  // namespace quillomar::host

#include "host/relays/relay_presence.h"

#include <fmt/format.h>

#include "base/address_class.h"
#include "protocol/relay/relay_texts.h"

namespace quillomar::host {
namespace {

constexpr Duration kEchoLifetime = 90s;
constexpr Duration kEchoInterval = 1s;
constexpr Duration kKeepaliveLifetime = 45s;
constexpr Duration kKeepaliveInterval = 15s;
constexpr Duration kRepeatedLineInterval = 600s;

}  // namespace

std::optional<base::SocketAddress> local_outbound_addr(const base::SocketAddress& peer, std::uint16_t port) {
    const auto ip = base::outbound_ip(peer);
    if (!ip || !base::is_private_lan_ip(*ip)) return std::nullopt;
    return base::SocketAddress{*ip, port};
}

RelayPresence::RelayPresence(RelayMessageSender& sender, std::uint16_t local_port)
    : sender_(sender), local_port_(local_port), watermarks_(load_pop_echo_watermark()) {}

bool RelayPresence::defer_echo(const ReceivedFrame& received, const PopEntry* pop, Instant now) {
    const auto relay = pop ? relays_.find(pop->name) : relays_.end();
    if (relay == relays_.end() || now - relay->second.echoed_at >= kEchoInterval) return false;
    relay->second.deferred = received;
    return true;
}

std::optional<ReceivedFrame> RelayPresence::take_deferred_echo(Instant now) {
    for (auto& [region, relay] : relays_) {
        if (relay.deferred && now - relay.echoed_at >= kEchoInterval)
            return std::exchange(relay.deferred, std::nullopt);
    }
    return std::nullopt;
}

Outcome<std::string> RelayPresence::on_echo(const ReceivedFrame& received, const PopEntry* pop, Instant now) {
    const std::string from = received.source.text();
    if (!pop) return fail(fmt::format("[daemon] POP echo from {} rejected: not a configured POP", from));
    const auto echo = protocol::parse_observed_addr_echo(received.frame.payload);
    if (!echo) return fail(fmt::format("[daemon] malformed POP echo from {}: {}", from, echo.error().detail));
    if (const auto checked = check_pop_echo(*echo, *pop, now); !checked) {
        return fail(fmt::format("[daemon] POP echo from {} rejected region={}: {}", from,
                                base::printable(echo->region), checked.error()));
    }
    watermarks_[echo->region] = {echo->timestamp_us, echo->nonce};
    writer_.write([watermarks = watermarks_] { save_pop_echo_watermark(watermarks); });
    Relay& relay = relays_[echo->region];
    relay.echo = *echo;
    relay.echoed_at = now;
    return {};
}

Outcome<std::string> RelayPresence::check_pop_echo(const protocol::ObservedAddrEcho& echo,
                                                   const PopEntry& pop, Instant now) {
    if (echo.region != pop.name || !pop.key) return fail(std::string("no pinned ed25519_pubkey"));
    if (echo.connection_id != sender_.connection_id()) return fail(std::string("cid mismatch"));
    if (const auto late = check_message_time(echo.timestamp_us, base::unix_time_us()); !late.empty())
        return fail(std::string(late));
    if (const auto last = watermarks_.find(echo.region); last != watermarks_.end()) {
        if (echo.timestamp_us < last->second.timestamp_us) return fail(std::string("timestamp rollback"));
        if (echo.timestamp_us == last->second.timestamp_us && echo.nonce <= last->second.nonce)
            return fail(std::string("nonce replay"));
    }
    if (!forgeries_.would_allow(pop.name, now))
        return fail(std::string("too many forged echoes within a short time"));
    const auto genuine = crypto::default_suite().ed25519_verify(
        *pop.key, protocol::observed_addr_echo_preimage_v1(echo), echo.signature);
    if (genuine) return {};
    forgeries_.allow(pop.name, now);
    return fail(std::string("bad pop echo signature"));
}

void RelayPresence::send_keepalives(const std::vector<PopEntry>& pops, Instant now) {
    for (const PopEntry& pop : pops) {
        if (const auto relay = relays_.find(pop.name); relay != relays_.end()) {
            send_keepalive(pop, relay->second, now);
        } else if (log_.allows(pop.name, "skipped", kRepeatedLineInterval, now)) {
            fmt::print(stderr, "relay keepalive {} skipped: no verified POP observed_addr echo\n", pop.name);
        }
    }
}

void RelayPresence::send_keepalive(const PopEntry& pop, Relay& relay, Instant now) {
    protocol::RelayKeepalive keepalive{sender_.connection_id(),
                                       sender_.now_us(),
                                       pop.name,
                                       relay.echo.observed_addr,
                                       sender_.host_id(),
                                       local_outbound_addr(pop.relay_addr, local_port_),
                                       {}};
    keepalive.signature = sender_.sign(protocol::live_addr_preimage_v3(keepalive));
    const std::string to = pop.relay_addr.text();
    const auto failed = [&](const std::string& error) {
        if (log_.allows(pop.name, fmt::format("failed {} {}", to, error),
                        base::DuplicateLogFilter::kFailureInterval, now))
            fmt::print(stderr, "relay keepalive {} ({}) failed: {}\n", pop.name, to, error);
    };
    const auto message = protocol::encode_keepalive_v3(keepalive);
    if (!message) return failed(message.error());
    if (const auto sent = sender_.send(*message, pop.relay_addr); !sent)
        return failed(base::debug(sent.error()));
    relay.keepalive_at = now;
    const std::string live = keepalive.live_addr.text();
    const std::string lan = keepalive.lan_addr ? keepalive.lan_addr->text() : "none";
    if (!log_.allows(pop.name, fmt::format("ok {} {} {}", to, live, lan), kRepeatedLineInterval, now)) return;
    fmt::print(
        "relay keepalive host_id={} cid={} → {} {} live_addr={} lan_addr={} echo_nonce={} relay_live=true\n",
        sender_.host_id(), protocol::cid_text(sender_.connection_id()), pop.name, to, live, lan,
        relay.echo.nonce);
}

bool RelayPresence::relay_live(const std::string& region, Instant now) const {
    const auto relay = relays_.find(region);
    return relay != relays_.end() && relay->second.keepalive_at &&
           now - relay->second.echoed_at <= kEchoLifetime &&
           now - *relay->second.keepalive_at <= kKeepaliveLifetime;
}

std::optional<std::uint64_t> RelayPresence::last_echo_at_ms(const std::string& region) const {
    const auto relay = relays_.find(region);
    return relay == relays_.end() ? std::nullopt : std::optional(relay->second.echo.timestamp_us / 1000);
}

void RelayPresence::log_dead_relays(const std::vector<PopEntry>& pops, Instant now) {
    for (const PopEntry& pop : pops) {
        const auto relay = relays_.find(pop.name);
        const bool seen = relay != relays_.end();
        if (seen && relay->second.keepalive_at && now - *relay->second.keepalive_at <= kKeepaliveInterval)
            continue;
        const std::string reason = seen ? "no_live_host_endpoint" : "no_verified_pop_echo";
        if (!log_.allows(pop.name + " is dead", reason, kRepeatedLineInterval, now)) continue;
        fmt::print(stderr,
                   "[daemon][warn] POP {} relay_live=false reason={} registered=true interval_secs={}\n",
                   pop.name, reason, kKeepaliveInterval / 1s);
    }
}

}  // namespace quillomar::host

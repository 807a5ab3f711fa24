/*
 * Checks the signed keepalives of registered hosts and refreshes their live address in the relay
 * table shared with the rest of the server. handle() recognises the version, decodes the payload
 * and logs refusals. accept() runs the checks one after the other and returns the reason for a
 * refusal, or an empty text on success. The stored timestamp and addresses change only after the
 * last check.
 */
#include "pop/server/keepalives.h"

#include "base/address_class.h"
#include "crypto/identifiers.h"
#include "pop/request_logs.h"
#include "protocol/relay/relay_texts.h"

namespace quillomar::pop {
namespace {

using protocol::cid_text;

// Returns an empty text if the timestamp is acceptable. Both differences are guarded by a
// comparison, because unsigned numbers wrap around: with now 5 and timestamp 8, now minus
// timestamp would be huge.
std::string_view check_replay(std::uint64_t last_us, std::uint64_t timestamp_us, std::uint64_t now_us) {
    if (now_us > timestamp_us && now_us - timestamp_us > protocol::kMessageLifetimeUs)
        return "stale timestamp";
    if (timestamp_us > now_us && timestamp_us - now_us > protocol::kMessageLifetimeUs)
        return "timestamp too far in future";
    // An equal timestamp is refused too, so the same message isn't accepted twice.
    return timestamp_us <= last_us ? "non-monotonic timestamp" : "";
}

}  // namespace

bool Keepalives::handle(const HostMessage& message) {
    if (!protocol::has_tag(message.payload, "ZQRELAY-KEEPALIVE-v")) return false;
    const std::string from = message.source.text();
    // The tag up to the v takes 19 bytes, so the version is at index 19. If the payload ends
    // before it, the zero byte matches no version.
    const char version = message.payload.size() > 19 ? static_cast<char>(message.payload[19]) : '\0';
    if (version == '1') {
        refused_log.line("relay keepalive v1 from {} rejected: legacy keepalive disabled\n", from);
        return true;
    }
    // False leaves the message to the next handler. A recognised keepalive returns true even if it
    // is refused.
    if (version != '2' && version != '3') return false;

    const bool version_3 = version == '3';
    const auto keepalive = version_3 ? protocol::decode_keepalive_v3(message.payload)
                                     : protocol::decode_keepalive_v2(message.payload);
    if (!keepalive) {
        refused_log.line("relay keepalive v{} from {} malformed: {}\n", version, from,
                         keepalive.error().text());
        return true;
    }
    // The signature covers fields of the payload, not the frame header, so the two IDs must be
    // compared.
    if (keepalive->connection_id != message.connection_id) {
        refused_log.line("relay keepalive v{} from {} rejected: payload cid {} != frame cid {}\n", version,
                         from, cid_text(keepalive->connection_id), cid_text(message.connection_id));
        return true;
    }
    const std::string refusal = accept(message, *keepalive, version_3);
    if (!refusal.empty() && !was_already_logged(message.connection_id)) {
        refused_log.line("relay keepalive v{} cid={} from {} rejected{}\n", version,
                         cid_text(message.connection_id), from, refusal);
    }
    return true;
}

/// Hosts that aren't admitted still send keepalives, possibly forever. They are logged only once.
bool Keepalives::was_already_logged(std::uint64_t connection_id) {
    RegisteredHost* host = hosts_.find(connection_id);
    // The exchange returns the old value, so the first refusal is logged and later ones aren't.
    // For unknown hosts and those with a prefix, each refusal is logged.
    return host && !host->prefix && std::exchange(host->keepalive_failure_logged, true);
}

std::string Keepalives::accept(const HostMessage& message, const protocol::RelayKeepalive& keepalive,
                               bool version_3) {
    const std::uint64_t connection_id = message.connection_id;
    const std::string& region = context_.settings.region;
    const base::SocketAddress& live = keepalive.live_addr;
    // The simple comparisons come first, so a message that fails them costs no signature check.
    if (crypto::derive_connection_id(keepalive.host_id) != connection_id)
        return ": host_id does not derive cid";
    if (keepalive.region != region) {
        return fmt::format(": pop_region '{}' != '{}'", base::printable(keepalive.region), region);
    }
    RegisteredHost* host = hosts_.find(connection_id);
    if (!host) return ": no registered host pubkey";
    const Bytes preimage =
        version_3 ? protocol::live_addr_preimage_v3(keepalive) : protocol::live_addr_preimage_v2(keepalive);
    if (!crypto::default_suite().ed25519_verify(host->key, preimage, keepalive.signature)) {
        return fmt::format(" (verify): bad keepalive v{} signature", version_3 ? 3 : 2);
    }
    const auto replay = check_replay(host->keepalive_us, keepalive.timestamp_us, message.now_us);
    if (!replay.empty()) return fmt::format(" (replay): {}", replay);
    if (context_.federation.has_peers() && !base::is_public_ip(live.ip)) {
        return fmt::format(": live_addr is not public ({})", live.text());
    }
    // A valid signature isn't enough: the host can only confirm the address recorded for it here,
    // not choose another one.
    if (host->echoed != live) {
        return fmt::format(": live_addr {} does not match prior POP echo", live.text());
    }
    if (live == context_.settings.advertised_relay || context_.federation.is_peer(live)) {
        return ": live_addr points at POP/federation peer";
    }
    // A refusal here leaves keepalive_us unchanged, so the same message can still succeed once
    // there is a grant, as long as it isn't stale.
    const bool refreshed = context_.relay.change(
        [&](RelayTable& relay) { return relay.refresh_live(connection_id, live, message.now); });
    if (!refreshed) return ": no authenticated grant";

    host->keepalive_us = keepalive.timestamp_us;
    // Version 2 keeps the stored LAN address, while version 3 replaces it, even with none.
    auto lan = version_3 ? keepalive.lan_addr : host->lan;
    // Only the LAN address is discarded; the keepalive still counts.
    if (lan && !base::is_private_lan_ip(lan->ip)) {
        refused_log.line("relay keepalive v3 cid={}: lan_addr {} not a private candidate, ignored\n",
                         cid_text(connection_id), lan->text());
        lan.reset();
    }
    // Must be computed before the assignments below. Repeated keepalives with the same addresses
    // are accepted without a log line.
    const bool is_new = host->live != live || host->lan != lan;
    host->live = live;
    host->lan = lan;
    if (!is_new) return "";
    granted_log.line("relay keepalive v{} accepted cid={} region={} live_host={}{} source={} grant_host={}\n",
                     version_3 ? 3 : 2, cid_text(connection_id), region, live.text(),
                     version_3 ? " lan=" + base::debug(host->lan) : "", message.source.text(),
                     base::debug(hosts_.address(connection_id)));
    return "";
}

}  // namespace quillomar::pop

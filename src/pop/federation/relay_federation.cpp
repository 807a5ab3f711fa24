#include "pop/federation/relay_federation.h"

#include <fmt/format.h>

#include "crypto/identifiers.h"
#include "pop/request_logs.h"
#include "protocol/relay/relay_cookies.h"
#include "protocol/relay/relay_texts.h"

namespace quillomar::pop {
namespace {

constexpr Duration kSweepInterval = 5s;
constexpr TokenRate kCheckedRecords{2000, 2000};

std::set<std::string> known_regions(const FederationSettings& settings) {
    std::set<std::string> regions{settings.region};
    for (const FederationPeer& peer : settings.peers) regions.insert(peer.region);
    return regions;
}

std::string describe(const protocol::PeerRecord& record) {
    return fmt::format("region={} relay={} generation={}", base::printable(record.pop_region),
                       record.relay_addr.text(), record.generation);
}

/// Returns the end of the log line about a received record.
std::string verdict(const std::expected<bool, FedRecordError>& applied) {
    if (!applied) return "rejected reason=" + base::debug(applied.error());
    return *applied ? "accepted" : "rejected reason=stale_or_tiebreak_loser";
}

class RedeemedLeg final : public FederatedLeg {
 public:
    RedeemedLeg(AwaitedController awaited, const crypto::Signature& proof)
        : awaited_(std::move(awaited)), proof_(proof) {}
    ~RedeemedLeg() override {
        if (!carried_) awaited_.tunnel->commands.try_send(tunnel_command::CloseStream{awaited_.stream});
    }

    void forward(base::TcpStream client, std::function<void()> when_over) override {
        SplicedLeg leg(std::move(client), std::move(when_over));
        const auto sent = awaited_.tunnel->commands.try_send(
            tunnel_command::JoinController{awaited_.stream, proof_, std::move(leg)});
        carried_ = sent == base::Sent::Ok;
        if (carried_) return;
        refused_log.line("tcp relay fed-attach cid={}: home tunnel gone before proof forward\n",
                         protocol::cid_text(awaited_.terms.connection_id));
    }

 private:
    const AwaitedController awaited_;
    const crypto::Signature proof_;
    bool carried_ = false;
};

}  // namespace

RelayFederation::RelayFederation(FederationSettings settings, const base::UdpSocket& socket,
                                 const HostBindings& bindings)
    : settings_(std::move(settings)),
      tunnel_enabled_(fed_tunnel_enabled()),
      socket_(socket),
      registry_(known_regions(settings_)),
      snapshot_(settings_.region),
      hosts_({settings_.region, settings_.relay_tcp_addr}, bindings),
      ledger_(tunnel_enabled_ ? load_pinned_home_status_keys(settings_.peers)
                              : HomeStatusLedger::PinnedKeys()) {
    const TokenBucket checks(kCheckedRecords, base::monotonic_now());
    for (const FederationPeer& peer : settings_.peers)
        senders_.insert_or_assign(peer.address, DeltaSender{peer.region, checks, checks});
    if (tunnel_enabled_) start_producer();
}

void RelayFederation::start(TcpRelay& tcp) {
    if (!tunnel_enabled_) return;
    auto tunnel_settings = read_tunnel_settings(settings_.peers);
    if (!tunnel_settings) return;
    tables_.emplace(FederationTables{hosts_, tcp, entry_, ledger_, producer_ ? &*producer_ : nullptr,
                                     connections_, socket_, settings_.signing_key, settings_.relay_tcp_addr});
    tunnels_.emplace(*std::move(tunnel_settings), *tables_);
}

void RelayFederation::start_producer() {
    const std::filesystem::path path = restart_epoch_path(settings_.region);
    auto epoch = advance_restart_epoch(path);
    if (!epoch) {
        fmt::print(
            stderr,
            "WARN fed-home-status producer disabled (fail-closed): restart epoch advance failed at {}: {}\n",
            path.string(), std::visit([](const auto& error) { return error.text(); }, epoch.error()));
        return;
    }
    fmt::print(stderr, "INFO fed-home-status producer: region={} restart_epoch={}\n", settings_.region,
               epoch->value);
    epoch_lock_.emplace(std::move(epoch->lock));
    producer_.emplace(settings_.region, settings_.secret, epoch->value);
}

bool RelayFederation::handle_delta(ByteView datagram, const base::SocketAddress& source, Instant now) {
    if (!protocol::is_federation_message(datagram)) return false;
    const auto sender = senders_.find(source);
    if (sender == senders_.end()) {
        refused_log.line("federation delta from unconfigured peer {} dropped\n", source.text());
        return true;
    }
    auto record = protocol::decode_federation_delta(datagram);
    if (!record) {
        refused_log.line("federation delta from {} malformed: {}\n", source.text(), record.error());
        return true;
    }
    const std::string& region = sender->second.region;
    if (record->pop_region != region) {
        refused_log.line(
            "federation delta from {} rejected reason=cross_region_mismatch expected_region={} "
            "record_region={} peer_id={}\n",
            source.text(), region, base::printable(record->pop_region), base::printable(record->peer_id));
        return true;
    }
    const protocol::PeerRecord* known = registry_.get(record->host_public_key);
    const bool is_new = !known || *known != *record;
    TokenBucket& checks = known ? sender->second.known_hosts : sender->second.new_hosts;
    if (is_new && !checks.take(now)) {
        refused_log.line("federation delta from {} dropped: rate_limited\n", source.text());
        return true;
    }
    const std::string peer_id = base::printable(record->peer_id), description = describe(*record);
    const auto applied = registry_.apply(*std::move(record), now);
    if (!is_new) return true;  // repeated every second
    RequestLog& log = applied && *applied ? granted_log : refused_log;
    log.line("federation delta from {} {} peer_id={} {}\n", source.text(), verdict(applied), peer_id,
             description);
    return true;
}

const protocol::PeerRecord* RelayFederation::find(std::uint64_t connection_id) const {
    return registry_.get(connection_id);
}

bool RelayFederation::uses_tunnel(const protocol::PeerRecord& record, Instant now) const {
    return tunnel_enabled_ &&
           !ledger_.vetoes_federation(record.pop_region, crypto::derive_device_id_hex(record.host_public_key),
                                      record.generation, now);
}

std::optional<Federation::EntryCookie> RelayFederation::request(
    const protocol::ZqRv1FedRequest& request, const std::optional<protocol::Nonce32>& request_nonce,
    const base::SocketAddress& source, Instant now) {
    const protocol::PeerRecord* record = registry_.get(request.connection_id);
    if (record == nullptr || !uses_tunnel(*record, now)) return std::nullopt;
    const auto tunnel = connections_.find(record->pop_region);
    if (!tunnel) return std::nullopt;

    const EntryCookie cookie = protocol::fed_entry_cookie(settings_.secret, request.connection_id,
                                                          request.controller_public_key, source);
    if (request.cookie.size() != cookie.size() ||
        sodium_memcmp(request.cookie.data(), cookie.data(), cookie.size()) != 0)
        return cookie;
    if (!attempts_.allow(source.ip.subscriber(), now)) return std::nullopt;

    EntryAttempt attempt{request, std::nullopt, source, now};
    if (request_nonce) {
        const auto digest = crypto::decode_host_id_digest16(request.host_id);
        const std::pair number(request.connection_id, *request_nonce);
        if (!digest || seen_requests_.has(number, now)) return std::nullopt;
        seen_requests_.record(number, now);
        attempt.binding = protocol::RendezvousV2Binding{*request_nonce, *digest};
    }
    tunnel->commands.try_send(tunnel_command::OpenAttempt{std::move(attempt)});
    return std::nullopt;
}

std::unique_ptr<FederatedLeg> RelayFederation::redeem(const protocol::ZqRv1FedAttach& attach) {
    auto awaited = entry_.redeem(attach, base::monotonic_now());
    if (!awaited) return nullptr;
    return std::make_unique<RedeemedLeg>(*std::move(awaited), attach.proof);
}

void RelayFederation::host_bound(const crypto::Ed25519PublicKey& host_key) {
    // An attempt whose proof was just accepted fails, too, because the binding has a new generation.
    hosts_.forget_attempts(crypto::derive_device_id_hex(host_key));
}

void RelayFederation::host_published(std::uint64_t connection_id, const protocol::PeerRecord& record,
                                     Instant now) {
    const protocol::PeerRecord* known = registry_.get(connection_id);
    const bool is_new = known == nullptr || known->pop_region != settings_.region;
    const auto applied = registry_.apply(record, now);
    const bool accepted = applied && *applied;
    if (accepted) snapshot_.add(connection_id);
    RequestLog& log = accepted ? granted_log : refused_log;
    if (is_new || !accepted)
        log.line("local federation registration peer_id={} {} {}\n", record.peer_id, verdict(applied),
                 describe(record));

    const std::string host_id = crypto::derive_device_id_hex(record.host_public_key);
    if (producer_) {
        producer_->update(host_id, connection_id, record.generation);
        connections_.send_home_status();
    }
    if (is_new) log_readiness(host_id, connection_id);
}

void RelayFederation::log_readiness(const std::string& host_id, std::uint64_t connection_id) const {
    const protocol::PeerRecord* record = registry_.get(connection_id);
    const auto announced = producer_ ? producer_->generation_of(connection_id) : std::nullopt;
    const std::size_t sessions = hosts_.sessions(host_id);
    const bool region_match = record != nullptr && record->pop_region == settings_.region;
    const bool current = record != nullptr && announced == record->generation;
    granted_log.line(
        "flip-readiness host_id={} region={} safe={} region_match={} ready_asserted={} generation_current={} "
        "live_federated_session={} (sessions={})\n",
        host_id, settings_.region, announced && region_match && current && sessions > 0, region_match,
        announced.has_value(), current, sessions > 0, sessions);
}

void RelayFederation::host_left(std::uint64_t connection_id, const crypto::Ed25519PublicKey& host_key) {
    const protocol::PeerRecord* record = registry_.get(connection_id);
    const bool is_here = record != nullptr && record->pop_region == settings_.region;
    const std::uint64_t generation = is_here ? record->generation : 0;
    if (is_here) registry_.remove(connection_id);  // a host that moved has a record of its new region

    const std::string host_id = crypto::derive_device_id_hex(host_key);
    hosts_.remove(host_id);
    if (producer_) {
        producer_->withdraw(host_id, connection_id, generation, base::monotonic_now());
        connections_.send_home_status();
    }
}

void RelayFederation::housekeeping(Instant now) {
    snapshot_.send(socket_, registry_, settings_.peers);
    if (now - last_sweep_ < kSweepInterval) return;
    last_sweep_ = now;
    registry_.prune_expired(now);
    hosts_.sweep(now);
}

}  // namespace quillomar::pop

#include "client/connect/rendezvous.h"

#include "client/connect/federated_rendezvous.h"
#include "client/connect/reply_replays.h"
#include "transport/connection_diagnostics.h"

namespace quillomar::client {
namespace {

using protocol::ClientNatType;
using protocol::RendezvousV2Binding;
using transport::ConnectError;
using transport::connect_error::Protocol;
using transport::connect_error::Rendezvous;

constexpr RelayClient::Answer kReply{"ZQ-RV1 relay reply", "ZQ-RV1 reply", 1s};
/// If there are two simultaneous connections to a host, the older answer may arrive last. It then looks like
/// a replay, so the request is repeated up to this many times.
constexpr int kMaxReplays = 5;

/// A request for a host to one relay.
class Attempt {
 public:
    Attempt(RelayClient& relay_client, const crypto::Ed25519PublicKey& pop_key, std::uint64_t connection_id,
            const RendezvousParams& params)
        : relay_client_(relay_client), pop_key_(pop_key), connection_id_(connection_id), params_(params) {}

    std::expected<RendezvousDecision, ConnectError> run() {
        std::optional<bool> known_federated;
        if (params_.rv2) {
            const auto digest = crypto::decode_host_id_digest16(params_.host_id);
            if (!digest)
                return fail(Rendezvous{"rv=2 requires a canonical 32-hex host_id: " + digest.error()});
            binding_.emplace().host_digest = *digest;
            crypto::fill_random(binding_->client_request_nonce);
            known_federated = federated_hosts_.is_federated(params_.host_id, params_.pin_key);
        }
        int replays = 0;
        for (std::optional<std::string> source_cookie;;) {
            TRY(const Bytes datagram, ask(source_cookie));
            if (const auto hint = federated_hint(datagram)) return go_through_home_region(*hint);
            TRY(auto reply, verified(datagram));
            if (const auto is_new = RendezvousReplyReplays::instance().record(
                    pop_key_, params_.host_id, connection_id_, *reply.timestamp_us);
                !is_new) {
                if (++replays == kMaxReplays) return fail(Rendezvous{is_new.error()});
                continue;
            }
            // the relay requires proof that the controller receives at its address
            if (reply.source_cookie && !source_cookie) {
                source_cookie = reply.source_cookie;
                continue;
            }
            // A host that was in another region before can be at this relay now, for example after a relay
            // has restarted. Accepting that is safe, because the host proves its identity in the handshake.
            if (known_federated == true)
                transport::diagnostic_event("[03]", "federated_host_is_here");
            else if (params_.rv2 && !known_federated)
                federated_hosts_.record(params_.host_id, false, params_.pin_key);
            return RendezvousDecision{std::move(reply.offer), std::nullopt};
        }
    }

 private:
    std::expected<Bytes, ConnectError> ask(const std::optional<std::string>& source_cookie) const {
        protocol::RendezvousRequest request{.host_id = params_.host_id,
                                            .client_id = params_.client_id,
                                            .nat = source_cookie ? params_.nat() : ClientNatType::Unknown,
                                            .udp_port = params_.udp_port,
                                            .source_cookie = source_cookie,
                                            .rv = std::nullopt,
                                            .request_nonce = std::nullopt};
        if (binding_) request.request_nonce = binding_->client_request_nonce;
        return relay_client_.ask(bytes_of(protocol::encode_rv1_request(request)), kReply,
                                 [this](ByteView datagram) -> Outcome<ConnectError> {
                                     if (!federated_hint(datagram)) TRY_DO(verified(datagram));
                                     return {};
                                 });
    }

    std::optional<protocol::FederatedHint> federated_hint(ByteView datagram) const {
        return protocol::parse_federated_hint(datagram, {pop_key_, base::unix_time_us(), binding_});
    }

    std::expected<protocol::ParsedRendezvousReply, ConnectError> verified(ByteView datagram) const {
        auto reply = protocol::parse_rendezvous_reply_parts(datagram);
        if (!reply) return fail(Rendezvous{reply.error()});
        const auto genuine =
            protocol::verify_rendezvous_reply(*reply, {pop_key_, base::unix_time_us(), binding_});
        if (!genuine) return fail(Rendezvous{genuine.error()});
        return *std::move(reply);
    }

    std::expected<RendezvousDecision, ConnectError> go_through_home_region(
        const protocol::FederatedHint& hint) const {
        if (hint.connection_id != connection_id_) return fail(Rendezvous{"ZQ-RV1 FEDERATED cid mismatch"});
        if (params_.rv2) federated_hosts_.record(params_.host_id, true, params_.pin_key);
        TRY(auto reply, federated_rendezvous_exchange(relay_client_, {.pop_key = pop_key_,
                                                                      .connection_id = connection_id_,
                                                                      .host_id = params_.host_id,
                                                                      .controller = params_.controller,
                                                                      .binding = binding_}));
        protocol::RelayOffer offer;
        offer.addr = reply.entry_tcp_addr;
        offer.region = hint.region;
        offer.force_relay = true;
        return RendezvousDecision{std::move(offer), std::move(reply)};
    }

    RelayClient& relay_client_;
    const crypto::Ed25519PublicKey& pop_key_;
    const std::uint64_t connection_id_;
    const RendezvousParams& params_;
    std::optional<RendezvousV2Binding> binding_;
    FederatedHosts& federated_hosts_ = FederatedHosts::instance();
};

}  // namespace

std::expected<RendezvousDecision, ConnectError> request_peer(RelayClient& relay_client,
                                                             const protocol::PopEndpoint* selected_pop,
                                                             const RendezvousParams& params) {
    const auto pop_key = selected_pop ? selected_pop->ed25519_pubkey_bytes() : std::nullopt;
    if (!pop_key) return fail(Rendezvous{"selected POP missing ed25519_pubkey"});
    const auto connection_id = crypto::derive_connection_id(params.host_id);
    if (!connection_id) return fail(Protocol{"cannot derive connection_id from host_id"});
    return Attempt(relay_client, *pop_key, *connection_id, params).run();
}

}  // namespace quillomar::client

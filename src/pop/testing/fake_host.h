#pragma once

#include "base/clock.h"
#include "crypto/identifiers.h"
#include "protocol/relay/peer_record.h"
#include "protocol/relay/relay_attach.h"
#include "protocol/relay/relay_frame.h"
#include "protocol/relay/relay_keepalive.h"
#include "protocol/relay/relay_registration.h"

namespace quillomar::testing {

/// A host from the relay's point of view: its key, and the messages that it signs.
class FakeHost {
 public:
    explicit FakeHost(std::uint64_t number) {
        base::put_big_endian(seed_.data(), number + 1);
        key = crypto::default_suite().ed25519_public_from_secret(seed_);
        id = crypto::derive_device_id_hex(key);
        connection_id = *crypto::derive_connection_id(id);
    }

    /// Returns a registration of version 3, with the host's own list of controllers.
    Bytes registration(const std::string& region,
                       std::vector<crypto::Ed25519PublicKey> controllers = {}) const {
        protocol::RelayRegistration registration;
        fill(registration, region);
        registration.version_3 = true;
        registration.trusted_controller_keys = std::move(controllers);
        registration.registration_signature = sign(protocol::registration_v2_v3_preimage(registration));

        protocol::RelayWriter out("ZQRELAY-REGISTER-v3");
        out.short_text("host_id", id).bytes(key).u64(registration.timestamp_us).u64(registration.nonce);
        out.short_text("region", region).bytes(registration.registration_signature);
        out.bytes(registration.peer_record_signature);
        out.u16(static_cast<std::uint16_t>(registration.trusted_controller_keys.size()));
        for (const auto& controller : registration.trusted_controller_keys) out.bytes(controller);
        return frame(out.take());
    }
    /// Returns a registration of version 4, with the documents that the account has signed.
    Bytes registration(const std::string& region, protocol::AdmissionMaterial material) const {
        protocol::RelayRegistrationV4 registration;
        fill(registration, region);
        registration.material = std::move(material);
        registration.registration_signature = sign(protocol::registration_v4_preimage(registration));
        return frame(protocol::build_v4_registration(registration).value());
    }
    /// Returns a registration of version 5. Without a cookie, it is a probe.
    Bytes registration_v5(const std::string& region,
                          const std::optional<protocol::RegistrationCookie>& cookie = {},
                          const crypto::Hash& material_digest = {}) const {
        protocol::RegistrationV5 registration;
        fill(registration, region);
        registration.cookie = cookie;
        registration.material_digest = material_digest;
        registration.registration_signature = sign(protocol::registration_v5_preimage(registration));
        return frame(protocol::build_v5_registration(registration));
    }
    Bytes keepalive(const std::string& region, const base::SocketAddress& live,
                    const std::optional<base::SocketAddress>& lan = {}) const {
        protocol::RelayKeepalive keepalive{connection_id, next_time_us(), region, live, id, lan, {}};
        keepalive.signature = sign(protocol::live_addr_preimage_v3(keepalive));
        return frame(protocol::encode_keepalive_v3(keepalive).value());
    }

    /// Returns the first frame of the host's TCP connection.
    Bytes tcp_attach(const std::string& region, const base::SocketAddress& relay) const {
        protocol::TcpAttach attach;
        static_cast<protocol::TcpAttachChallengeRequest&>(attach) = {connection_id, id, "host", region,
                                                                     relay};
        attach.timestamp_us = attach.nonce = next_time_us();
        attach.signature = sign(protocol::tcp_attach_preimage(attach, attach.timestamp_us, attach.nonce));
        return frame(protocol::encode_tcp_attach_v1(attach).value());
    }
    /// Requests the challenge that is needed to send admission documents.
    Bytes tcp_challenge_request(const std::string& region, const base::SocketAddress& relay) const {
        return frame(
            protocol::encode_tcp_attach_chreq_v1({connection_id, id, "host", region, relay}).value());
    }
    /// Announces these documents, which follow in their envelope.
    Bytes material_push(const protocol::AdmissionMaterial& material,
                        const protocol::Nonce32& challenge) const {
        const std::uint64_t now_us = next_time_us();
        protocol::AdmissionMaterialPush push{
            id, key, now_us, now_us, challenge, protocol::admission_material_record(material), {}};
        push.signature = sign(protocol::admission_material_push_preimage(push));
        return frame(protocol::encode_admission_material_push(push));
    }
    /// Returns the first frame of a controller that hasn't proved its identity.
    Bytes client_tcp_attach(const std::string& region, const base::SocketAddress& relay) const {
        protocol::TcpAttach attach;
        static_cast<protocol::TcpAttachChallengeRequest&>(attach) = {connection_id, id, "client", region,
                                                                     relay};
        attach.timestamp_us = attach.nonce = next_time_us();
        return frame(protocol::encode_tcp_attach_v3(attach).value());
    }

    Bytes frame(Bytes payload) const {
        return protocol::relay_frame(connection_id, std::move(payload)).encode().value();
    }

    crypto::Ed25519PublicKey key;
    std::string id;
    std::uint64_t connection_id;
    /// Address of the relay. Relays of other regions only accept hosts that have signed it.
    std::optional<base::SocketAddress> relay_addr;

 private:
    void fill(protocol::HostRegistration& registration, const std::string& region) const {
        registration.host_id = id;
        registration.host_public_key = key;
        registration.timestamp_us = registration.nonce = next_time_us();
        registration.region = region;
        if (!relay_addr) return;
        const protocol::PeerRecord record{protocol::peer_id_of(connection_id),
                                          key,
                                          region,
                                          *relay_addr,
                                          std::nullopt,
                                          registration.nonce,
                                          {}};
        registration.peer_record_signature = sign(bytes_of(pop_peer_record_v2(record)));
    }
    crypto::Signature sign(ByteView message) const {
        return crypto::default_suite().ed25519_sign(seed_, message);
    }
    std::uint64_t next_time_us() const { return last_us_ = std::max(base::unix_time_us(), last_us_ + 1); }

    crypto::Secret32 seed_;
    mutable std::uint64_t last_us_ = 0;
};

}  // namespace quillomar::testing

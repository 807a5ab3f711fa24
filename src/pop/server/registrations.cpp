#include "pop/server/registrations.h"

#include <set>

#include "base/hex.h"
#include "canonical/trust_snapshot_v4.h"
#include "crypto/identifiers.h"
#include "pop/request_logs.h"
#include "protocol/relay/relay_cookies.h"
#include "protocol/relay/relay_frame.h"
#include "protocol/relay/relay_texts.h"

namespace quillomar::pop {
namespace {

using protocol::cid_text;
using protocol::RegStatusCode;

constexpr std::size_t kMaxReplays = 50'000;
constexpr std::uint64_t kMinuteUs = 60'000'000;

bool is_id_of(std::string_view host_id, const crypto::Ed25519PublicKey& key) {
    return host_id == crypto::derive_device_id_hex(key);
}

bool signed_by_host(const protocol::HostRegistration& registration, ByteView preimage) {
    return crypto::default_suite()
        .ed25519_verify(registration.host_public_key, preimage, registration.registration_signature)
        .has_value();
}

/// Checks the list of controllers that a host has sent itself. Used in strict mode only.
std::string_view check_trust_anchors(const protocol::RelayRegistration& registration) {
    const auto& keys = registration.trusted_controller_keys;
    if (!registration.version_3) return "wire_version_v2_no_trust_anchor";
    if (keys.empty()) return "empty_trust_anchor";
    return std::set(keys.begin(), keys.end()).size() < keys.size() ? "duplicate_trust_anchor" : "";
}

}  // namespace

Registrations::Registrations(const ControlContext& context, RegisteredHosts& hosts)
    : context_(context), hosts_(hosts), replays_(std::max(kMaxReplays, context.settings.host_limit)) {}

bool Registrations::handle(const HostMessage& message) {
    if (protocol::is_registration_v5(message.payload)) {
        handle_v5(message);
    } else if (protocol::is_registration_v4(message.payload)) {
        handle_v4(message);
    } else if (protocol::is_registration_v2_v3(message.payload)) {
        handle_v2_v3(message);
    } else {
        return false;
    }
    return true;
}

// Versions 2 and 3: authenticated only by the host's own key

void Registrations::handle_v2_v3(const HostMessage& message) {
    const std::string from = message.source.text();
    const std::string& region = context_.settings.region;
    if (context_.settings.wire_mode == WireMode::V4Strict) {
        refused_log.line("v2/v3 registration from {} denied: pop_wire_mode=v4-strict\n", from);
        return;
    }
    auto registration = protocol::decode_registration_v2_v3(message.payload);
    if (!registration) {
        refused_log.line("v2 registration from {} malformed: {}\n", from, registration.error().text());
        return;
    }
    if (!is_id_of(registration->host_id, registration->host_public_key)) {
        refused_log.line("v2 registration from {} rejected (verify): host_id does not match pubkey\n", from);
        return;
    }
    const auto reject = [&](std::string_view reason) {
        refused_log.line("v2 registration host_id={} from {} rejected{}\n", registration->host_id, from,
                         reason);
    };
    if (crypto::derive_connection_id(registration->host_id) != message.connection_id) {
        return reject(": connection_id != derive(host_id)");
    }
    if (registration->region != region) {
        return reject(fmt::format(": pop_region '{}' != '{}' (cross-POP replay)",
                                  base::printable(registration->region), region));
    }
    if (!signed_by_host(*registration, protocol::registration_v2_v3_preimage(*registration))) {
        refused_log.line("v2 registration from {} rejected (verify): bad registration signature\n", from);
        return;
    }
    if (const auto replay = replays_.check(registration->host_id, registration->nonce,
                                           registration->timestamp_us, message.now_us);
        !replay.empty()) {
        return reject(fmt::format(" (replay): {}", replay));
    }
    const auto anchors = context_.settings.strict ? check_trust_anchors(*registration) : "";
    if (!anchors.empty()) return reject(fmt::format(": trust_admission reason={}", anchors));
    const RegisteredHost* known = hosts_.find(message.connection_id);
    const bool should_log = !known || known->should_log(message.source);
    const bool entered = hosts_.enter(message.connection_id, *registration,
                                      TrustedControllers{std::move(registration->trusted_controller_keys)},
                                      message.source, message.now);
    if (!entered) return reject(": trust_admission reason=relay_capacity_full");

    if (hosts_.send_echo(message.connection_id, message.source, message.sequence + 1)) {
        hosts_.find(message.connection_id)->echoed = message.source;
        if (should_log)
            granted_log.line("pop observed_addr echo cid={} region={} observed={}\n",
                             cid_text(message.connection_id), region, from);
    }
    if (!should_log) return;
    const auto& relay = context_.settings.advertised_relay;
    granted_log.line(
        "relay authorize cid={} host_id={} region={} host_endpoint={} relay_addr={} public_ip={}\n",
        cid_text(message.connection_id), registration->host_id, region, from, relay ? relay->text() : "",
        message.source.ip.text());
}

// Version 4: authenticated by the account

void Registrations::handle_v4(const HostMessage& message) {
    const std::string from = message.source.text();
    if (!context_.admission.enabled()) {
        refused_log.line("v4 registration from {} denied: V4 admission not configured on this POP\n", from);
        return;
    }
    auto registration = protocol::decode_registration_v4(message.payload);
    if (!registration) {
        refused_log.line("v4 registration from {} parse failed: {}\n", from, registration.error());
        return;
    }
    const auto reject = [&](std::string_view reason) {
        refused_log.line("v4 registration host_id={} from {} rejected{}\n",
                         base::printable(registration->host_id), from, reason);
    };
    if (crypto::derive_connection_id(registration->host_id) != message.connection_id) {
        return reject(": connection_id != derive(host_id)");
    }
    if (registration->region != context_.settings.region) {
        return reject(fmt::format(": pop_region '{}' != '{}'", base::printable(registration->region),
                                  context_.settings.region));
    }
    if (!is_id_of(registration->host_id, registration->host_public_key)) {
        return reject(": self_auth HostIdMismatch");
    }
    if (!signed_by_host(*registration, protocol::registration_v4_preimage(*registration))) {
        return reject(": self_auth RegistrationSignature");
    }
    if (const auto replay = replays_.check(registration->host_id, registration->nonce,
                                           registration->timestamp_us, message.now_us);
        !replay.empty()) {
        return reject(fmt::format(" (replay): {}", replay));
    }
    const auto refusal = context_.admission.ask(
        {message.connection_id, message.source, *std::move(registration), nullptr}, hosts_, message.now);
    if (refusal) {
        refused_log.line("v4 registration cid={} from {} query not started: {}\n",
                         cid_text(message.connection_id), from, base::debug(*refusal));
    }
}

// Version 5: checks the address first, then the host, then the account

void Registrations::handle_v5(const HostMessage& message) {
    if (context_.settings.cookie_keys.empty()) return;
    const std::string from = message.source.text();
    const auto registration = protocol::decode_registration_v5(message.payload);
    if (!registration) {
        refused_log.line("v5 registration from {} malformed: {}\n", from, base::debug(registration.error()));
        return;
    }
    const auto deny = [&](std::string_view reason) {
        refused_log.line("v5 registration from {} denied: {}\n", from, reason);
    };
    if (crypto::derive_connection_id(registration->host_id) != message.connection_id) {
        return deny("host_id does not derive cid");
    }
    if (registration->region != context_.settings.region) {
        return deny(fmt::format("for region {} not {}", base::printable(registration->region),
                                context_.settings.region));
    }
    if (!knows_cookie(message, *registration)) {
        return send_status(message, *registration, RegStatusCode::CookieRequired);
    }
    if (!is_id_of(registration->host_id, registration->host_public_key)) {
        return deny("host_id not derived from pubkey");
    }
    if (!signed_by_host(*registration, protocol::registration_v5_preimage(*registration))) {
        return deny("registration signature");
    }
    if (const auto replay = replays_.check(registration->host_id, registration->nonce,
                                           registration->timestamp_us, message.now_us);
        !replay.empty()) {
        return deny(fmt::format("replay {}", replay));
    }
    send_status(message, *registration, admit_v5(message, *registration));
}

RegStatusCode Registrations::admit_v5(const HostMessage& message,
                                      const protocol::RegistrationV5& registration) {
    const std::uint64_t connection_id = message.connection_id;
    const std::string from = message.source.text();
    if (!hosts_.published(connection_id)) {
        hosts_.enter_for_rendezvous(connection_id, registration, message.source, message.now);
    }
    hosts_.send_echo(connection_id, message.source, 0);

    const auto& key = registration.host_public_key;
    const auto& digest = registration.material_digest;
    const auto material = context_.materials.use(key, digest, message.now);
    if (!material) return RegStatusCode::MaterialRequired;
    const auto expires_ms = canonical::snapshot_expires_at_ms(material->snapshot);
    if (expires_ms && message.now_us / 1000 + kAdmissionDeadlineMs >= *expires_ms) {
        refused_log.line(
            "v5 admission cid={} from {}: held snapshot for digest={} expires within the {} ms admission "
            "deadline; retired={}, answering material_required\n",
            cid_text(connection_id), from, base::to_hex(digest), kAdmissionDeadlineMs,
            context_.materials.retire(key, digest));
        return RegStatusCode::MaterialRequired;
    }
    Admission& admission = context_.admission;
    if (!admission.enabled()) {
        if (!std::exchange(hosts_.find(connection_id)->admission_logged, true)) {
            refused_log.line(
                "v5 admission cid={} from {} cannot run: V4 admission not configured on this POP\n",
                cid_text(connection_id), from);
        }
        return RegStatusCode::RendezvousOk;
    }
    const auto refusal =
        admission.ask({connection_id, message.source, registration, material}, hosts_, message.now);
    if (refusal) {
        refused_log.line("v5 admission cid={} from {} query not started: {}\n", cid_text(connection_id), from,
                         base::debug(*refusal));
    }
    return admission.take_denial(connection_id, message.now) ? RegStatusCode::AdmissionDenied
                                                             : RegStatusCode::RendezvousOk;
}

bool Registrations::knows_cookie(const HostMessage& message,
                                 const protocol::RegistrationV5& registration) const {
    if (!registration.cookie) return false;
    const std::uint64_t minute = message.now_us / kMinuteUs;
    const crypto::SecretBytes<16> shown(*registration.cookie);  // compares in constant time
    bool known = false;
    for (const crypto::Secret32& key : context_.settings.cookie_keys) {
        for (const std::uint64_t issued : {minute, minute > 0 ? minute - 1 : 0}) {
            const auto cookie =
                protocol::rendezvous_cookie(key, message.source, registration.host_public_key, issued);
            known |= shown == crypto::SecretBytes<16>(cookie);
        }
    }
    return known;
}

void Registrations::send_status(const HostMessage& message, const protocol::RegistrationV5& registration,
                                RegStatusCode code) const {
    protocol::RegStatus status{message.connection_id, context_.settings.region, code, std::nullopt,
                               message.now_us,        registration.nonce,       {}};
    if (code == RegStatusCode::CookieRequired) {
        status.cookie = protocol::rendezvous_cookie(context_.settings.cookie_keys.front(), message.source,
                                                    registration.host_public_key, message.now_us / kMinuteUs);
    }
    status.signature = crypto::default_suite().ed25519_sign(context_.settings.signing_key,
                                                            protocol::regstatus_bound_preimage_v1(status));
    const auto frame =
        protocol::relay_frame(message.connection_id, protocol::encode_regstatus_v1(status)).encode();
    if (frame) context_.answer("registration status", *frame, message.source);
}

}  // namespace quillomar::pop

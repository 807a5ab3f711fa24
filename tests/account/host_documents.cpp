#include "account_service.h"
#include "host/trust/testing/account.h"
#include "service_routes.h"

/// Messages from hosts, and documents that the service signs for them.
namespace quillomar::testing::account {
namespace {

const KeyHolder signer(AccountService::kSigner);

struct HostMessage {
    std::string account_id;
    std::string host_id;
    std::uint64_t timestamp_ms;
    std::string nonce;
    std::optional<std::string> host_version;
    std::optional<std::string> platform;
    std::optional<std::string> status;
    std::string signature;
    JSON_RECORD(HostMessage, account_id, host_id, timestamp_ms, nonce, host_version, platform, status,
                signature)
};

/// Returns the host that has signed the message.
std::expected<Host*, Answer> sender(State& state, const Call& call, const std::string& domain) {
    Host* const host = find(state.hosts, &Host::host_id, call.id);
    if (!host) return fail(refusal(403, "host_trust_fetch_forbidden"));
    TRY(const HostMessage message, call.read<HostMessage>());
    std::string text = domain + "\n" + message.account_id + "\n" + message.host_id + "\n" +
                       std::to_string(message.timestamp_ms) + "\n" + message.nonce;
    for (const auto& field : {message.host_version, message.platform, message.status}) {
        if (field) text += "\n" + *field;
    }
    if (message.host_id != call.id || !is_signed(host->host_pubkey, message.signature, text) ||
        !state.nonces.insert(message.nonce).second)
        return fail(refusal(401, "invalid_host_signature"));
    return host;
}

/// Returns a public key whose private key is discarded. Hosts reject accounts without any trusted key.
std::string random_public_key() {
    crypto::Secret32 forgotten;
    crypto::fill_random(forgotten.mutable_view());
    return base::to_hex(crypto::default_suite().ed25519_public_from_secret(forgotten));
}

/// Sorts the entries by their digests, as documents require.
Json entries(const std::vector<Json>& controllers) {
    std::map<std::string, Json> sorted;
    for (const Json& controller : controllers) sorted.emplace(controller.at("digest"), controller);
    Json list = Json::array();
    for (const auto& [digest, controller] : sorted) list.push_back(controller);
    return list;
}

}  // namespace

Result host_presence(State& state, const Call& call) {
    TRY(Host* const host, sender(state, call, "ZQ-host-presence-v1"));
    host->online = true;
    host->last_seen_at = utc_now();
    return Answer{};
}

Result trust_snapshot(State& state, const Call& call) {
    TRY(const Host* const host, sender(state, call, "ZQ-host-trust-fetch-v2"));
    const User& owner = state.user(host->account_id);
    const std::string& account = owner.tenant_root_id;
    std::vector<std::string> keys = state.governance_keys(account);
    std::vector<Json> governance, devices;
    if (keys.empty()) keys.push_back(random_public_key());
    for (const std::string& key : keys) governance.push_back(access_entry(*key_of(base::from_hex(key))));
    for (const DeviceGrant& grant : state.grants) {
        const bool counts = grant.tenant_root_id == account && grant.status == "APPLIED" &&
                            utc_now() < grant.not_after && std::ranges::count(keys, grant.device_pubkey) == 0;
        if (!counts) continue;
        devices.push_back(access_entry(*key_of(base::from_hex(grant.device_pubkey)), {}, "device_pubkey"));
        devices.back()["not_after_ms"] =
            std::chrono::floor<std::chrono::milliseconds>(*grant.not_after).time_since_epoch().count();
    }
    Json body = snapshot_body(4, base::unix_time_ms(), owner.account_number);
    body["epoch"] = state.epoch;
    body["governance_controllers"] = entries(governance);
    body["device_grants"] = entries(devices);
    return Answer{.body = signed_snapshot(body, signer)};
}

Result enrollment_binding(State& state, const Call& call) {
    TRY(const Host* const host, sender(state, call, "ZQ-host-binding-fetch-v2"));
    const Json body = binding_body(call.id, *key_of(base::from_hex(host->host_pubkey)), base::unix_time_ms(),
                                   state.user(host->account_id).account_number);
    return Answer{.body = signed_binding(body, signer)};
}

}  // namespace quillomar::testing::account

#include "base/base64.h"
#include "base/hex.h"
#include "crypto/identifiers.h"
#include "service_routes.h"

/// The computers of an account: devices, on which users sign in, and hosts, which can be controlled.
namespace quillomar::testing::account {
namespace {

constexpr auto kHostSilence = 90s;  ///< three intervals between reports

struct DeviceItem {
    std::string id;
    std::string palvenor_id;
    std::string hostname;
    std::string os;
    std::string status;
    User owner;
    std::string owner_user_id;
    std::string owner_account_name;
    std::string effective_permission;
    std::string visibility_reason;
    bool can_connect;
    std::optional<std::string> connectable_host_id;
    std::optional<std::string> host_id;
    bool host_online;
    std::optional<UtcTime> host_last_seen_at;
    UtcTime last_seen_at;
    JSON_RECORD(DeviceItem, id, camel(palvenor_id), hostname, os, status, owner, camel(owner_user_id),
                camel(owner_account_name), camel(effective_permission), camel(visibility_reason),
                camel(can_connect), or_null(camel(connectable_host_id)), or_null(camel(host_id)),
                camel(host_online), or_null(camel(host_last_seen_at)), camel(last_seen_at))
};
struct Permission {
    bool allowed;
    std::string effective_permission;
    std::string visibility_reason;
    JSON_RECORD(Permission, allowed, camel(effective_permission), camel(visibility_reason))
};
struct DeviceRegistration {
    std::string palvenor_id;
    std::string hostname;
    std::string os;
    std::uint32_t protocol_version;
    std::string public_key;
    std::string nonce;
    std::string signed_at;
    std::string signature;
    JSON_RECORD(DeviceRegistration, camel(palvenor_id), hostname, os, camel(protocol_version),
                camel(public_key), nonce, camel(signed_at), signature)
};
struct RegisteredDevice {
    Device device;
    JSON_RECORD(RegisteredDevice, device)
};
struct HostRegistration {
    std::string host_id;
    std::string host_pubkey;
    std::optional<std::string> device_label;
    bool online;
    JSON_RECORD(HostRegistration, host_id, host_pubkey, device_label, online)
};
struct HostKey {
    std::string host_id;
    std::string host_pubkey;
    JSON_RECORD(HostKey, host_id, host_pubkey)
};

bool names(const std::string& device_id, const std::optional<crypto::Ed25519PublicKey>& key) {
    return key && crypto::derive_device_id_hex(*key) == device_id;
}

/// Returns std::nullopt if the user may not even see the owner's computers.
std::optional<Permission> permission(State& state, const User& user, const std::string& owner_id) {
    const User& owner = state.user(owner_id);
    if (!user.manages(owner)) return std::nullopt;
    return Permission{true, user.tenant_role == "VIEWER" ? "view" : "control",
                      &owner == &user ? "owner_self" : "owner_descendant"};
}

/// Returns a unique id. A host keeps it as long as the service knows the host.
std::string new_display_id(const State& state, const std::string& host_id) {
    std::uint64_t number = std::stoull(host_id.substr(0, 8), nullptr, 16) % 90'000'000 + 10'000'000;
    while (find(state.hosts, &Host::display_id, std::to_string(number))) number = number % 99'999'999 + 1;
    return std::to_string(number);
}

}  // namespace

bool is_online(const Host& host) { return host.online && utc_now() - host.last_seen_at < kHostSilence; }

Device& State::add_device(const User& owner, const std::string& id, const std::string& hostname,
                          const std::string& os, const std::string& public_key) {
    return devices.emplace_back(
        Device{random_text(), id, hostname, os, owner.id, public_key, "ACTIVE", utc_now()});
}

Host& State::add_host(const User& owner, const std::string& host_id, const std::string& public_key) {
    const UtcTime time = utc_now();
    return hosts.emplace_back(Host{.id = random_text(),
                                   .account_id = owner.id,
                                   .host_id = host_id,
                                   .display_id = new_display_id(*this, host_id),
                                   .host_pubkey = public_key,
                                   .last_seen_at = time,
                                   .created_at = time,
                                   .updated_at = time});
}

Result register_device(State& state, const Call& call) {
    TRY(const DeviceRegistration device, call.read<DeviceRegistration>());
    const auto key = key_of(base::from_base64(device.public_key).value_or(Bytes()));
    const auto moment = base::parse_rfc3339(device.signed_at);
    const std::string message = "quillomar-device-register-v1\n" + device.palvenor_id + "\n" +
                                device.public_key + "\n" + device.nonce + "\n" + device.signed_at;
    const bool is_fresh = moment && utc_now() - *moment < 5min && *moment - utc_now() < 5min &&
                          base::from_base64(device.nonce).value_or(Bytes()).size() == 24 &&
                          state.nonces.insert(device.nonce).second;
    const Bytes signature = base::from_base64(device.signature).value_or(Bytes());
    if (!key || !is_signed(*key, signature, bytes_of(message)) || !names(device.palvenor_id, key) ||
        !is_fresh)
        return refusal(403, "invalid_device_proof");
    if (device.protocol_version != 1) return refusal(409, "client_version_unsupported");

    if (const Device* known = find(state.devices, &Device::palvenor_id, device.palvenor_id))
        return success(*known, 409);
    return success(RegisteredDevice{state.add_device(*call.user, device.palvenor_id, device.hostname,
                                                     device.os, device.public_key)},
                   201);
}

Result devices(State& state, const Call& call) {
    List<DeviceItem> list;
    for (const Device& device : state.devices) {
        const auto allowed = permission(state, *call.user, device.owner_user_id);
        if (!allowed) continue;
        const User& owner = state.user(device.owner_user_id);
        DeviceItem item{.id = device.id,
                        .palvenor_id = device.palvenor_id,
                        .hostname = device.hostname,
                        .os = device.os,
                        .status = device.status,
                        .owner = owner,
                        .owner_user_id = owner.id,
                        .owner_account_name = owner.display_name,
                        .effective_permission = allowed->effective_permission,
                        .visibility_reason = allowed->visibility_reason,
                        .can_connect = false,
                        .connectable_host_id = {},
                        .host_id = {},
                        .host_online = false,
                        .host_last_seen_at = {},
                        .last_seen_at = device.last_seen_at};
        if (const Host* host = find(state.hosts, &Host::host_id, device.palvenor_id)) {
            item.can_connect = allowed->effective_permission == "control";
            item.connectable_host_id = item.host_id = host->host_id;
            item.host_online = is_online(*host);
            item.host_last_seen_at = host->last_seen_at;
        }
        list.items.push_back(std::move(item));
    }
    return success(list);
}

Result can_connect(State& state, const Call& call) {
    const Device* const device = find(state.devices, &Device::id, call.query("device_id"));
    if (!device) return refusal(404, "not_found");
    const auto allowed = permission(state, *call.user, device->owner_user_id);
    return allowed ? success(*allowed) : refusal(403, "acl_denied");
}

Result hosts(State& state, const Call& call) {
    List<Host> list;
    for (const Host& host : state.hosts) {
        if (!permission(state, *call.user, host.account_id)) continue;
        list.items.push_back(host);
        list.items.back().online = is_online(host);
    }
    return success(list);
}

Result host_by_display_id(State& state, const Call& call) {
    const Host* const host = find(state.hosts, &Host::display_id, call.id);
    if (!host || !permission(state, *call.user, host->account_id)) return refusal(404, "host_not_found");
    return success(*host);
}

Result challenge_host(State& state, const Call& call) {
    TRY(const HostKey host, call.read<HostKey>());
    if (!names(host.host_id, key_of(base::from_hex(host.host_pubkey))))
        return refusal(400, "invalid_host_id");
    return request_proof(state, call, host.host_pubkey,
                         "ZQ-host-pop-v1\n" + call.user->id + "\n" + host.host_id + "\n" + host.host_pubkey);
}

Result register_host(State& state, const Call& call) {
    TRY(const HostRegistration request, call.read<HostRegistration>());
    Host* host = find(state.hosts, &Host::host_id, request.host_id);
    if (!host) {  // a new host; anyone with access to the session could add one
        const auto code = call.request.headers.find("x-totp-code");
        if (code == call.request.headers.end()) return refusal(401, "host_registration_totp_required");
        if (!call.user->accepts_totp_code(code->second)) return refusal(403, "invalid_totp_code");
    }
    TRY_DO(check_proof(state, call, request.host_pubkey, "invalid_host_proof"));
    if (!names(request.host_id, key_of(base::from_hex(request.host_pubkey))))
        return refusal(403, "invalid_host_proof");
    if (host && host->account_id != call.user->id) return refusal(409, "ownership_conflict");
    if (!host) host = &state.add_host(*call.user, request.host_id, request.host_pubkey);
    host->device_label = request.device_label;
    host->online = request.online;
    host->last_seen_at = host->updated_at = utc_now();
    return success(*host, 201);
}

}  // namespace quillomar::testing::account

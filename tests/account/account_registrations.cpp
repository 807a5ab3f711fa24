#include "account_service.h"
#include "base/base64.h"
#include "crypto/identifiers.h"
#include "service_answers.h"
#include "totp.h"

/// What the service knows about computers and keys.
namespace quillomar::testing {
namespace {

using Json = AccountService::Json;

/// Whether this key, in hexadecimal or Base64, has signed the message.
bool is_signed(const std::optional<Bytes>& key, const std::string& signature_text,
               const std::string& message) {
    const auto signature = base::from_base64(signature_text);
    crypto::Ed25519PublicKey public_key;
    crypto::Signature bytes;
    if (!key || !signature || key->size() != public_key.size() || signature->size() != bytes.size())
        return false;
    std::ranges::copy(*key, public_key.begin());
    std::ranges::copy(*signature, bytes.begin());
    return crypto::default_suite().ed25519_verify(public_key, bytes_of(message), bytes).has_value();
}

std::string device_id_of(const Bytes& key) {
    return base::to_hex(crypto::default_suite().transcript_hash(key)).substr(0, 32);
}

Json times() {
    const std::string text = base::to_rfc3339(now());
    return {{"lastSeenAt", text}, {"createdAt", text}, {"updatedAt", text}};
}

Json* find(std::vector<Json>& records, const char* key, const Json& value) {
    const auto record = std::ranges::find_if(records, [&](const Json& one) { return one.at(key) == value; });
    return record == records.end() ? nullptr : &*record;
}

}  // namespace

AccountService::Answer AccountService::register_device(const Call& call) {
    const auto key = base::from_base64(call.text("publicKey"));
    const std::string id = call.text("palvenorId"), nonce = call.text("nonce"),
                      signed_at = call.text("signedAt");
    const auto moment = base::parse_rfc3339(signed_at);
    const std::string message = "quillomar-device-register-v1\n" + id + "\n" + call.text("publicKey") + "\n" +
                                nonce + "\n" + signed_at;
    const bool is_fresh = moment && now() - *moment < 5min && *moment - now() < 5min &&
                          base::from_base64(nonce).value_or(Bytes()).size() == 24 &&
                          nonces_.insert(nonce).second;
    if (!key || !is_signed(*key, call.text("signature"), message) || device_id_of(*key) != id || !is_fresh)
        return refusal(403, "invalid_device_proof");
    if (call.body.at("protocolVersion") != 1) return refusal(409, "client_version_unsupported");

    if (const Json* known = find(devices_, "palvenorId", id)) return success(*known, 409);
    devices_.push_back({{"id", random_text()},
                        {"palvenorId", id},
                        {"hostname", call.text("hostname")},
                        {"os", call.text("os")},
                        {"ownerUserId", call.person->id},
                        {"publicKey", call.text("publicKey")},
                        {"status", "ACTIVE"},
                        {"lastSeenAt", base::to_rfc3339(now())}});
    return success({{"device", devices_.back()}}, 201);
}

AccountService::Answer AccountService::devices(const Call& call) {
    Json items = Json::array();
    for (const Json& device : devices_) {
        if (device.at("ownerUserId") != call.person->id) continue;
        Json item = device;
        item.erase("publicKey");
        const Json* host = find(hosts_, "hostId", device.at("palvenorId"));
        item["owner"] = profile(*call.person);
        item["effectivePermission"] = "control";
        item["visibilityReason"] = "owner_self";
        item["canConnect"] = host != nullptr;
        item["hostOnline"] = host && host->at("online").get<bool>();
        item["hostId"] = item["connectableHostId"] = host ? host->at("hostId") : Json();
        items.push_back(std::move(item));
    }
    return success({{"items", items}});
}

AccountService::Answer AccountService::can_connect(const Call& call) {
    const std::string& target = call.request.target;
    const Json* device = find(devices_, "id", target.substr(target.find("device_id=") + 10));
    if (!device) return refusal(404, "not_found");
    if (device->at("ownerUserId") != call.person->id) return refusal(403, "acl_denied");
    return success(
        {{"allowed", true}, {"effectivePermission", "control"}, {"visibilityReason", "owner_self"}});
}

AccountService::Answer AccountService::challenge(const Call& call) {
    const char* key = call.body.contains("host_pubkey") ? "host_pubkey" : "controller_pubkey";
    const std::string id = random_text(), text = random_text();
    challenges_[id] = {std::string(path_of(call.request)), call.person->id, call.text(key), text};
    return success({{"challenge_id", id}, {"challenge", text}});
}

bool AccountService::proves(const Call& call, std::string_view path, const std::string& public_key,
                            const std::string& proof) {
    const auto found = challenges_.extract(call.text("challenge_id"));  // it is good once
    if (found.empty()) return false;
    const Challenge& challenge = found.mapped();
    return challenge.path == std::string(path) + "/challenge" && challenge.person == call.person->id &&
           challenge.public_key == public_key &&
           is_signed(base::from_hex(public_key), call.text("signature"), proof + "\n" + challenge.text);
}

AccountService::Answer AccountService::register_host(const Call& call) {
    if (!call.person->totp_secret.empty()) {
        const auto code = call.request.headers.find("x-totp-code");
        if (code == call.request.headers.end()) return refusal(401, "host_registration_totp_required");
        if (!totp_matches(call.person->totp_secret, code->second)) return refusal(403, "invalid_totp_code");
    }
    const std::string key = call.text("host_pubkey"), id = call.text("host_id");
    const std::string proof = "ZQ-host-pop-v1\n" + call.person->id + "\n" + id + "\n" + key;
    if (!proves(call, "/api/me/hosts", key, proof) || device_id_of(base::from_hex(key).value()) != id)
        return refusal(403, "invalid_host_proof");
    if (const Json* known = find(hosts_, "hostId", id); known && known->at("accountId") != call.person->id)
        return refusal(409, "ownership_conflict");
    std::erase_if(hosts_, [&](const Json& host) { return host.at("hostId") == id; });
    Json host = {{"id", random_text()},
                 {"accountId", call.person->id},
                 {"hostId", id},
                 {"hostPubkey", key},
                 {"online", call.body.at("online")},
                 {"deviceLabel", call.body.value("device_label", Json())}};
    host.update(times());
    hosts_.push_back(std::move(host));
    return success(hosts_.back(), 201);
}

AccountService::Answer AccountService::register_controller(const Call& call) {
    const std::string key = call.text("controller_pubkey");
    if (!proves(call, "/api/me/controllers", key, "ZQ-controller-pop-v1\n" + call.person->id + "\n" + key))
        return refusal(403, "invalid_controller_proof");
    Json controller = {{"id", random_text()},
                       {"accountId", call.person->id},
                       {"controllerPubkey", key},
                       {"deviceLabel", call.body.value("device_label", Json())}};
    controller.update(times());
    controllers_.push_back(std::move(controller));
    return success(controllers_.back(), 201);
}

AccountService::Answer AccountService::request_controller(const Call& call) {
    const std::string key = call.text("controller_pubkey");
    const std::string proof = "ZQ-controller-pop-v1\n" + call.person->id + "\n" + key;
    if (!proves(call, "/api/me/controller-requests", key, proof))
        return refusal(403, "invalid_controller_proof");
    controller_requests_.push_back({{"request_id", random_text()},
                                    {"account", call.person->id},
                                    {"controller_pubkey", key},
                                    {"device_label", call.body.value("device_label", Json())},
                                    {"status", "PENDING"},
                                    {"created_at", base::to_rfc3339(now())},
                                    {"expires_at", base::to_rfc3339(now() + 10min)}});
    return success(controller_requests_.back(), 201);
}

AccountService::Answer AccountService::controller_requests(const Call& call) {
    Json items = Json::array();
    for (const Json& request : controller_requests_) {
        if (request.at("account") == call.person->id) items.push_back(request);
    }
    return success({{"items", items}});
}

AccountService::Answer AccountService::approve_controller(const Call& call) {
    Json* request = find(controller_requests_, "request_id", call.id);
    if (!request || request->at("account") != call.person->id) return refusal(404, "not_found");
    if (request->at("status") != "PENDING") return refusal(409, "controller_request_not_pending");
    const std::string scope = call.text("acl_scope");
    if (scope != "ALL_HOSTS" && !(scope == "SELECTED" && call.body.at("acl_host_ids").is_array()))
        return refusal(400, "invalid_acl_scope");
    if (!totp_matches(call.person->totp_secret, call.text("totp_code")))
        return refusal(403, "invalid_totp_code");
    (*request)["status"] = "APPROVED";
    (*request)["acl_scope"] = scope;
    (*request)["acl_host_ids"] = call.body.value("acl_host_ids", Json::array());
    (*request)["approved_at"] = base::to_rfc3339(now());
    (*request)["approved_by"] = call.person->id;
    return success({{"request_id", call.id}, {"status", "APPROVED_PENDING_APPLY"}});
}

}  // namespace quillomar::testing

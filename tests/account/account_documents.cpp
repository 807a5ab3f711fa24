#include "account_service.h"
#include "base/base64.h"
#include "crypto/identifiers.h"
#include "host/admission/testing/account.h"
#include "service_answers.h"

/// What the service signs for the computers of an account.
namespace quillomar::testing {
namespace {

const KeyHolder signer(AccountService::kSigner);

crypto::Ed25519PublicKey key_of(const AccountService::Json& record, const char* field) {
    const Bytes bytes = base::from_hex(record.at(field).get<std::string>()).value();
    crypto::Ed25519PublicKey key{};
    std::ranges::copy(bytes, key.begin());
    return key;
}

}  // namespace

std::map<std::string, std::string> AccountService::add_host(const std::string& email,
                                                            const crypto::Ed25519PublicKey& key) {
    std::lock_guard lock(state_lock_);
    hosts_.push_back({{"accountId", id_of(email)},
                      {"hostId", crypto::derive_device_id_hex(key)},
                      {"hostPubkey", base::to_hex(key)},
                      {"online", false}});
    return {{"QUILLOMAR_BACKEND_API_BASE", url()},
            {"QUILLOMAR_HOST_ACCOUNT_ID", email},
            {"QUILLOMAR_HOST_ACCOUNT_NUMBER", kAccountNumber},
            {"QUILLOMAR_ACCOUNT_SNAPSHOT_VERIFY_PUBKEYS_HEX", signer.hex()}};
}

void AccountService::trust(const std::string& email,
                           const std::vector<crypto::Ed25519PublicKey>& controllers) {
    std::lock_guard lock(state_lock_);
    ++epoch_;
    const std::string owner = id_of(email);
    std::erase_if(controllers_, [&](const Json& controller) { return controller.at("accountId") == owner; });
    for (const auto& key : controllers) {
        controllers_.push_back({{"accountId", owner}, {"controllerPubkey", base::to_hex(key)}});
    }
}

std::expected<AccountService::Json*, AccountService::Answer> AccountService::asking_host(
    const Call& call, const std::string& domain) {
    const auto host =
        std::ranges::find_if(hosts_, [&](const Json& one) { return one.at("hostId") == call.id; });
    if (host == hosts_.end()) return fail(refusal(403, "host_trust_fetch_forbidden"));
    std::string message = domain + "\n" + call.text("account_id") + "\n" + call.text("host_id") + "\n" +
                          call.body.at("timestamp_ms").dump() + "\n" + call.text("nonce");
    for (const char* field : {"host_version", "platform", "status"}) {
        if (call.body.contains(field)) message += "\n" + call.text(field);
    }
    const auto signature = base::from_base64(call.text("signature"));
    crypto::Signature bytes{};
    if (signature && signature->size() == bytes.size()) std::ranges::copy(*signature, bytes.begin());
    const auto genuine =
        crypto::default_suite().ed25519_verify(key_of(*host, "hostPubkey"), bytes_of(message), bytes);
    if (!genuine || call.text("host_id") != call.id || !nonces_.insert(call.text("nonce")).second)
        return fail(refusal(401, "invalid_host_signature"));
    return &*host;
}

AccountService::Answer AccountService::host_presence(const Call& call) {
    const auto host = asking_host(call, "ZQ-host-presence-v1");
    if (!host) return host.error();
    (**host)["online"] = true;
    return success(Json::object());
}

AccountService::Answer AccountService::trust_snapshot(const Call& call) {
    const auto host = asking_host(call, "ZQ-host-trust-fetch-v2");
    if (!host) return host.error();
    auto body = snapshot_body(4, base::unix_time_ms());
    body["epoch"] = epoch_;
    std::map<std::string, nlohmann::json> entries;  // in the order of their digests
    for (const Json& controller : controllers_) {
        if (controller.at("accountId") != (**host).at("accountId")) continue;
        const auto entry = access_entry(key_of(controller, "controllerPubkey"));
        entries.emplace(entry.at("digest").get<std::string>(), entry);
    }
    for (const auto& [digest, entry] : entries) body["governance_controllers"].push_back(entry);
    return {.body = signed_snapshot(body, signer)};
}

AccountService::Answer AccountService::enrollment_binding(const Call& call) {
    const auto host = asking_host(call, "ZQ-host-binding-fetch-v2");
    if (!host) return host.error();
    const auto body = binding_body(call.id, key_of(**host, "hostPubkey"), base::unix_time_ms());
    return {.body = signed_binding(body, signer)};
}

}  // namespace quillomar::testing

#pragma once

#include "base/base64.h"
#include "base/testing/environment.h"
#include "base/testing/temporary_folder.h"
#include "canonical/cbor_encoder.h"
#include "canonical/public_key.h"
#include "canonical/signed_message.h"
#include "canonical/testing/documents.h"

/// Accounts that sign documents, and hosts that keep them.
namespace quillomar::testing {

/// Someone with a key that is the same in every run.
struct KeyHolder {
    explicit KeyHolder(std::uint8_t number) {
        std::fill_n(seed.data(), seed.size(), number);
        key = crypto::default_suite().ed25519_public_from_secret(seed);
    }

    crypto::Signature sign(ByteView message) const {
        return crypto::default_suite().ed25519_sign(seed, message);
    }
    std::string hex() const { return base::to_hex(key); }
    /// How documents name the key.
    Bytes canonical() const {
        auto bytes = canonical::canonical_pubkey_bytes(canonical::kEd25519Algorithm, key).value();
        return {bytes.begin(), bytes.end()};
    }

    crypto::Secret32 seed;
    crypto::Ed25519PublicKey key;
};

inline std::string hex_text(ByteView bytes) { return "hex:" + base::to_hex(bytes); }

/// A controller, or a device with `key_field` "device_pubkey", that may reach these hosts; all when there are
/// none.
inline Json access_entry(const KeyHolder& controller, const std::vector<std::string>& hosts = {},
                         const std::string& key_field = "pubkey") {
    Bytes key = controller.canonical();
    return {{key_field, hex_text(key)},
            {"digest", hex_text(crypto::default_suite().transcript_hash(key))},
            {"acl_all_hosts", hosts.empty()},
            {"allowed_host_ids", hosts}};
}

/// A sound trust snapshot without controllers, for a minute from this time on.
inline Json snapshot_body(int version, std::uint64_t now_ms) {
    Json body = {{"version", version},       {"epoch", 5},
                 {"account_id", "10000001"}, {"account_key_id", "ak-1"},
                 {"issued_at_ms", now_ms},   {"expires_at_ms", now_ms + 60'000}};
    if (version < 4) {
        body["acl_version"] = 7;
        return body;
    }
    body["canonical_scope_bytes"] = "hex:5a512d73636f70652d763102000000083130303030303031";
    body["quorum_threshold"] = 1;
    body["governance_controllers"] = Json::array();
    body["device_grants"] = Json::array();
    return body;
}

/// The snapshot as the account service sends it.
inline std::string signed_snapshot(const Json& body, const KeyHolder& signer) {
    std::string domain = "ZQ-trust-snapshot-v" + std::to_string(body.at("version").get<int>());
    Bytes bytes = canonical::encode_canonical(document_of(body)).value();
    return Json{{"schema", domain + "-envelope"},
                {"canonical_body_b64", base::to_base64(bytes)},
                {"signature_b64", base::to_base64(signer.sign(canonical::signed_message(domain, bytes)))}}
        .dump();
}

/// A host whose state lies in a folder of its own and which nothing is set for.
class HostState {
 public:
    HostState() {
        environment.set("HOME", home.path());
        for (const char* variable :
             {"QUILLOMAR_HOST_ACCOUNT_ID", "QUILLOMAR_HOST_ACCOUNT_NUMBER",
              "QUILLOMAR_HOST_TRUST_BINDING_MODE", "QUILLOMAR_ACCOUNT_SNAPSHOT_VERIFY_PUBKEYS_HEX",
              "QUILLOMAR_TRUSTED_CONTROLLER_PUBKEYS_HEX", "QUILLOMAR_TRUST_SNAPSHOT_VERIFY_PUBKEYS_HEX",
              "QUILLOMAR_TRUST_SNAPSHOT_REQUIRE_V2", "QUILLOMAR_HOST_AUTH_PASSWORD_PHC"}) {
            environment.unset(variable);
        }
    }

    std::filesystem::path file(const std::string& name) const { return home / ".quillomar" / name; }
    void write(const std::string& name, const std::string& content) const {
        std::filesystem::create_directories(file(name).parent_path());
        std::ofstream(file(name)) << content;
    }
    std::string read(const std::string& name) const {
        std::ifstream stream(file(name));
        return {std::istreambuf_iterator<char>(stream), {}};
    }

    TemporaryFolder home;
    ScopedEnvironment environment;
};

}  // namespace quillomar::testing

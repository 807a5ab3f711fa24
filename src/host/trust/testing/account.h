#pragma once

#include "base/base64.h"
#include "base/testing/environment.h"
#include "base/testing/temporary_folder.h"
#include "canonical/testing/account.h"

/// Signed documents of accounts, and host state folders for tests.
namespace quillomar::testing {

/// Returns a signed snapshot in the format of the account service.
inline std::string signed_snapshot(const Json& body, const KeyHolder& signer) {
    std::string domain = "ZQ-trust-snapshot-v" + std::to_string(body.at("version").get<int>());
    const SignedDocument document(domain, body, signer);
    return Json{{"schema", domain + "-envelope"},
                {"canonical_body_b64", base::to_base64(document.body)},
                {"signature_b64", base::to_base64(document.signature)}}
        .dump();
}

/// Returns a signed binding in the format of the account service.
inline std::string signed_binding(const Json& body, const KeyHolder& signer) {
    const SignedDocument document("ZQ-host-enrollment-binding-v1", body, signer);
    return Json{{"host_binding_body", base::to_base64(document.body)},
                {"host_binding_signature", base::to_base64(document.signature)},
                {"account_signing_key_id", "ak-1"}}
        .dump();
}

/// A host with an empty, separate state folder and no settings.
class HostState {
 public:
    HostState() {
        environment.set("HOME", home.path());
        environment.set("LANGUAGE", "en");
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

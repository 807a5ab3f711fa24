#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/json_record.h"

/// The JSON documents that the host keeps in its state folder or receives from the account service.
/// base::read_json reads them; their names are part of its messages.
namespace quillomar::host {

/// How controllers are admitted that the account doesn't list.
enum class HostAuthMode { PermanentPassword, OneTime, AccountTrust };
DEBUG_ENUM(HostAuthMode, PermanentPassword, OneTime, AccountTrust)
constexpr auto json_texts(HostAuthMode) {
    return std::to_array<base::JsonText<HostAuthMode>>({
        {"permanent_password", HostAuthMode::PermanentPassword},
        {"one_time", HostAuthMode::OneTime},
        {"account_trust", HostAuthMode::AccountTrust},
    });
}

/// `host_auth.json`
struct HostAuthConfig {
    std::uint32_t version;
    HostAuthMode mode;
    std::optional<std::string> password_phc;
    JSON_RECORD(HostAuthConfig, version, mode, password_phc)
};

struct OneTimeEntryRecord {
    std::string phc;
    std::uint64_t expires_at_ms;
    JSON_RECORD(OneTimeEntryRecord, phc, expires_at_ms)
};

/// `one_time_codes.json`
struct OneTimeStoreFile {
    std::uint32_t version;
    std::vector<OneTimeEntryRecord> codes;
    JSON_RECORD(OneTimeStoreFile, version, codes)
};

/// `trusted_controllers`, the first version of the trust snapshot.
struct TrustedControllerSnapshot {
    std::string account_id;
    std::vector<std::string> controller_pubkeys;
    std::uint64_t issued_at_ms;
    std::uint64_t expires_at_ms;
    std::string signature;
    JSON_RECORD(TrustedControllerSnapshot, account_id, controller_pubkeys, issued_at_ms, expires_at_ms,
                signature)
};

/// `trusted_controllers_v2`, `_v3` and `_v4`, and the snapshots that the account service sends.
struct TrustSnapshotV2Envelope {
    std::string schema;
    std::string canonical_body_b64;
    std::string signature_b64;
    std::optional<std::string> account_key_id;
    JSON_RECORD(TrustSnapshotV2Envelope, schema, canonical_body_b64, signature_b64, account_key_id)
};

/// The enrollment binding as it is kept.
struct StoredBinding {
    std::string schema;
    std::string body_b64;
    std::string signature_b64;
    std::uint64_t fetched_at_ms;
    JSON_RECORD(StoredBinding, schema, body_b64, signature_b64, fetched_at_ms)
};

/// The enrollment binding as the account service sends it.
struct HostBindingFetchResponse {
    std::string host_binding_body;
    std::string host_binding_signature;
    std::string account_signing_key_id;
    JSON_RECORD(HostBindingFetchResponse, host_binding_body, host_binding_signature, account_signing_key_id)
};

/// What the trust worker reads of the same reply.
struct Response {
    std::string host_binding_body;
    std::string host_binding_signature;
    JSON_RECORD(Response, host_binding_body, host_binding_signature)
};

/// An error reply of the account service.
struct ApiError {
    std::string error;
    JSON_RECORD(ApiError, error)
};

/// An error reply as the trust worker reads it.
struct ErrorBody {
    std::optional<std::string> error;
    JSON_RECORD(ErrorBody, error)
};

struct PopEchoReplayWatermark {
    std::uint64_t timestamp_us;
    std::uint64_t nonce;
    JSON_RECORD(PopEchoReplayWatermark, timestamp_us, nonce)
};
/// `pop_echo_replay.json`
using PopEchoReplayFile = std::map<std::string, PopEchoReplayWatermark>;

struct OriginalDisplayModeBackup {
    std::uint32_t width;
    std::uint32_t height;
    bool prefer_hidpi;
    JSON_RECORD(OriginalDisplayModeBackup, width, height, prefer_hidpi)
};
/// `display_modes.json`
using DisplayModesFile = std::map<std::string, OriginalDisplayModeBackup>;

}  // namespace quillomar::host

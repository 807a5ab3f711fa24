#pragma once

#include "host/service/account_service.h"
#include "protocol/relay/admission_material.h"

namespace quillomar::host {

/// Why the host registers with no relay: a code and a sentence, for the log and the host's status.
struct AdmissionBlockReason {
    std::string code;
    std::string detail;
    bool unanswered = false;  ///< the account hasn't refused anything
    DEBUG_FIELDS(AdmissionBlockReason, code, detail)

    static AdmissionBlockReason diagnostic_off();
    static AdmissionBlockReason fetch_failed(HostDocumentKind kind, const BackendFetchError& error);
};

/// Fetches what a relay wants to see of the account before it publishes this host.
std::expected<protocol::AdmissionMaterial, AdmissionBlockReason> fetch_admission_material(
    const AccountService& service, const std::vector<crypto::Ed25519PublicKey>& account_keys,
    const std::stop_token& stop = {});

}  // namespace quillomar::host

#pragma once

#include "host/service/account_service.h"
#include "protocol/relay/admission_material.h"

namespace quillomar::host {

/// The reason why the host doesn't register with any relay. For the log and the host's status.
struct AdmissionBlockReason {
    std::string code;
    std::string detail;
    /// true if the account service hasn't answered, as opposed to refusing the host
    bool unanswered = false;
    DEBUG_FIELDS(AdmissionBlockReason, code, detail)

    static AdmissionBlockReason diagnostic_off();
    static AdmissionBlockReason fetch_failed(HostDocumentKind kind, const BackendFetchError& error);
};

/// Fetches the signed documents that relays require before they make this host available to controllers.
std::expected<protocol::AdmissionMaterial, AdmissionBlockReason> fetch_admission_material(
    const AccountService& service, const std::vector<crypto::Ed25519PublicKey>& account_keys,
    const std::stop_token& stop = {});

}  // namespace quillomar::host

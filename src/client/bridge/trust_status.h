#pragma once

#include "client/bridge/trust_records.h"

namespace quillomar::client {

/// What the trust state of this computer holds.
struct TrustLocalStatus {
    std::optional<ControllerKeySummary> controller_key;
    std::optional<ControllerEnrollmentSummary> enrollment;
    std::optional<TrustLatchBundle> latch;
    std::int32_t verified_controller_count = 0;
};
std::expected<TrustLocalStatus, TrustBridgeErrorInfo> trust_local_status();

/// A proof for the account service that this device has its controller key.
struct DevicePopSignature {
    std::string account_id;
    std::string controller_pubkey_digest;  ///< the raw public key itself, as the service expects it
    std::string message;
    std::string signature;
};
std::expected<DevicePopSignature, TrustBridgeErrorInfo> trust_sign_device_pop(const std::string& account_id,
                                                                              const std::string& challenge,
                                                                              std::int64_t key_session);

}  // namespace quillomar::client

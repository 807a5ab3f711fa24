#include "platform/deployment.h"

namespace quillomar::platform {

const std::string_view kAccountOrigin = ACCOUNT_ORIGIN;
const std::string_view kPortalOrigin = PORTAL_ORIGIN;
const std::string_view kPasskeyDomain = PASSKEY_DOMAIN;
const std::string_view kSupportAddress = SUPPORT_ADDRESS;
const std::string_view kSnapshotVerificationKeys = SNAPSHOT_VERIFICATION_KEYS;

}  // namespace quillomar::platform

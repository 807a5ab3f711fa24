#pragma once

#include <string_view>

/// Settings that depend on where the system is deployed. CMake fills them in (cmake/deployment.cmake).
namespace quillomar::platform {

/// URL of the account service and the downloads: "https://" and a host name, without a path. Plain http is
/// only allowed for this computer.
extern const std::string_view kAccountOrigin;
/// URL of the web page where users manage their accounts.
extern const std::string_view kPortalOrigin;
/// The domain for which passkeys are valid.
extern const std::string_view kPasskeyDomain;
extern const std::string_view kSupportAddress;
/// The Ed25519 keys that sign the accounts' trust snapshots, as comma-separated strings of 64 hexadecimal
/// digits.
extern const std::string_view kSnapshotVerificationKeys;

}  // namespace quillomar::platform

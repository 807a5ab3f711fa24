#pragma once

#include <string_view>

/// What belongs to a deployment of the system and not to its code. CMake fills it in
/// (cmake/deployment.cmake).
namespace quillomar::platform {

/// Where the account service is, and the downloads: "https://", a host name, nothing after it. Plain http is
/// good for this machine alone.
extern const std::string_view kAccountOrigin;
/// Where people look after their account in a browser.
extern const std::string_view kPortalOrigin;
/// What passkeys belong to.
extern const std::string_view kPasskeyDomain;
extern const std::string_view kSupportAddress;
/// The Ed25519 keys that sign the accounts' trust snapshots: 64 hexadecimal digits each, with commas between.
extern const std::string_view kSnapshotVerificationKeys;

}  // namespace quillomar::platform

#pragma once

#include <expected>
#include <filesystem>
#include <string>
#include <variant>

#include "base/io_error.h"
#include "crypto/suite.h"

namespace quillomar::transport {

namespace identity_error {

struct Io {
    base::IoError error;
    DEBUG_PAYLOAD(Io, error)
};
struct WrongLength {
    std::size_t length;
    DEBUG_PAYLOAD(WrongLength, length)
};
struct HomeUnresolved {
    DEBUG_NAME(HomeUnresolved)
};

}  // namespace identity_error

using IdentityError =
    std::variant<identity_error::Io, identity_error::WrongLength, identity_error::HomeUnresolved>;

std::string message(const IdentityError& error);

/// The identity of a program: an Ed25519 key, stored in a small file, and the device id derived from it. The
/// app's key is in `device.key`, the daemon's in `host.key`. A different key means a different device.
struct DeviceIdentity {
    std::string device_id;
    std::filesystem::path key_path;
    crypto::Secret32 secret_key;
    crypto::Ed25519PublicKey public_key{};

    static std::expected<std::filesystem::path, IdentityError> default_path();
    /// Returns the path of the daemon's key. The app only reads this file, to learn the host id of its own
    /// computer.
    static std::expected<std::filesystem::path, IdentityError> default_host_path();

    static std::expected<DeviceIdentity, IdentityError> load(const std::filesystem::path& path);
    /// Like load(), but waits a moment if another process may still be writing the file.
    static std::expected<DeviceIdentity, IdentityError> load_settled(const std::filesystem::path& path);
    /// Generates a key only if the file doesn't exist. Never replaces a file that can't be loaded.
    static std::expected<DeviceIdentity, IdentityError> load_or_generate(const std::filesystem::path& path);
};

}  // namespace quillomar::transport

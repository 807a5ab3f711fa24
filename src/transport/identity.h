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

/// Who a program is: an Ed25519 key, kept in a small file, and the id that derives from it. The app has its
/// own in `device.key`, the daemon in `host.key`; another key is another device to everybody.
struct DeviceIdentity {
    std::string device_id;
    std::filesystem::path key_path;
    crypto::Secret32 secret_key;
    crypto::Ed25519PublicKey public_key{};

    static std::expected<std::filesystem::path, IdentityError> default_path();
    /// The daemon's. The app only reads it, to know the host id of its own computer.
    static std::expected<std::filesystem::path, IdentityError> default_host_path();

    static std::expected<DeviceIdentity, IdentityError> load(const std::filesystem::path& path);
    /// The same for a file that another process may just be writing: gives it a moment to finish.
    static std::expected<DeviceIdentity, IdentityError> load_settled(const std::filesystem::path& path);
    /// Makes a key only where no file is. A file that can't be loaded is never replaced.
    static std::expected<DeviceIdentity, IdentityError> load_or_generate(const std::filesystem::path& path);
};

}  // namespace quillomar::transport

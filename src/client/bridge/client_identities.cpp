#include "client/bridge/client_identities.h"

#include <fmt/format.h>

#include "client/bridge/call_errors.h"

namespace quillomar::client::bridge {
namespace {

using transport::DeviceIdentity;

std::expected<ClientIdentity, ConnectErrorInfo> from_core(
    const std::expected<DeviceIdentity, transport::IdentityError>& identity, const std::string& path) {
    if (!identity) {
        return fail(ConnectErrorInfo{ConnectErrorKind::Identity, "identity_load_failed",
                                     transport::message(identity.error())});
    }
    const auto secret = identity->secret_key.view();
    return ClientIdentity{.secret_key = {secret.begin(), secret.end()},
                          .public_key = to_bytes(identity->public_key),
                          .device_id = identity->device_id,
                          .key_path = path};
}

/// Copies a key. Returns an error if its length is wrong.
Outcome<ConnectErrorInfo> copy_key(ByteView from, std::span<std::uint8_t> to, std::string_view name) {
    if (from.size() != to.size())
        return invalid_params(fmt::format("{} length must be {}, got {}", name, to.size(), from.size()));
    std::ranges::copy(from, to.begin());
    return {};
}

}  // namespace

std::expected<ClientIdentity, ConnectErrorInfo> client_identity_load(const std::string& path) {
    return from_core(DeviceIdentity::load(path), path);
}

std::expected<ClientIdentity, ConnectErrorInfo> client_identity_load_or_create(const std::string& path) {
    return from_core(DeviceIdentity::load_or_generate(path), path);
}

std::expected<DeviceIdentity, ConnectErrorInfo> build_core_identity(const ClientIdentity& identity) {
    DeviceIdentity core{.device_id = identity.device_id, .key_path = identity.key_path, .secret_key = {}};
    TRY_DO(copy_key(identity.secret_key, core.secret_key.mutable_view(), "secret_key"));
    TRY_DO(copy_key(identity.public_key, core.public_key, "public_key"));
    return core;
}

}  // namespace quillomar::client::bridge

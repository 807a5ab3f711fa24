#pragma once

#include "base/result.h"
#include "client/bridge/connect_records.h"
#include "transport/identity.h"

/// Computers' keys, which the user interface picks by their files.
namespace quillomar::client::bridge {

std::expected<ClientIdentity, ConnectErrorInfo> client_identity_load(const std::string& path);
/// Makes a key where no file is.
std::expected<ClientIdentity, ConnectErrorInfo> client_identity_load_or_create(const std::string& path);

std::expected<transport::DeviceIdentity, ConnectErrorInfo> build_core_identity(
    const ClientIdentity& identity);

}  // namespace quillomar::client::bridge

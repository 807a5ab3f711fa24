#pragma once

#include "base/result.h"
#include "client/bridge/connect_records.h"
#include "transport/identity.h"

/// Loads the keys of computers from files.
namespace quillomar::client::bridge {

std::expected<ClientIdentity, ConnectErrorInfo> client_identity_load(const std::string& path);
/// Creates a key if the file doesn't exist.
std::expected<ClientIdentity, ConnectErrorInfo> client_identity_load_or_create(const std::string& path);

std::expected<transport::DeviceIdentity, ConnectErrorInfo> build_core_identity(
    const ClientIdentity& identity);

}  // namespace quillomar::client::bridge

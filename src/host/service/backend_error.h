#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <variant>

#include "base/debug_form.h"

namespace quillomar::host {

/// Why a request to the account service brought no usable reply.
namespace backend_call_error {

struct ClientSetup {
    std::string detail;
    DEBUG_FIELDS(ClientSetup, detail)
};
struct Network {
    std::string detail;
    DEBUG_FIELDS(Network, detail)
};
struct Status {
    std::uint16_t status;
    std::optional<std::string> body;
    DEBUG_FIELDS(Status, status, body)
};
struct BodyRead {
    std::uint16_t status;
    std::string detail;
    DEBUG_FIELDS(BodyRead, status, detail)
};

}  // namespace backend_call_error

using BackendCallError = std::variant<backend_call_error::ClientSetup, backend_call_error::Network,
                                      backend_call_error::Status, backend_call_error::BodyRead>;

/// Why the host has no trust snapshot or enrollment binding from the account service.
namespace backend_fetch_error {

struct Backend {
    BackendCallError error;
    DEBUG_PAYLOAD(Backend, error)
};
struct NotV4Schema {
    std::string schema;
    DEBUG_FIELDS(NotV4Schema, schema)
};
struct MalformedResponse {
    std::string detail;
    DEBUG_FIELDS(MalformedResponse, detail)
};
struct NoPinnedAnchor {
    DEBUG_NAME(NoPinnedAnchor)
};

}  // namespace backend_fetch_error

using BackendFetchError =
    std::variant<backend_fetch_error::Backend, backend_fetch_error::NotV4Schema,
                 backend_fetch_error::MalformedResponse, backend_fetch_error::NoPinnedAnchor>;

/// Whether the service just couldn't answer. What it said last counts on then.
bool is_unanswered(const BackendCallError& error);

/// These two are shown as sentences, in log lines too. What the service sent is escaped in them.
std::string message(const BackendCallError& error);
std::string message(const BackendFetchError& error);

}  // namespace quillomar::host

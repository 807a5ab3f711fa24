#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <variant>

#include "base/debug_form.h"

namespace quillomar::host {

/// The reason why a request to the account service returned no usable reply.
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

/// The reason why the host couldn't get a trust snapshot or enrolment binding from the account service.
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

/// Returns true if the service couldn't be reached or had an internal error. The last documents that it sent
/// remain valid in this case.
bool is_unanswered(const BackendCallError& error);

/// Return error messages for users and the log. Text from the service is escaped.
std::string message(const BackendCallError& error);
std::string message(const BackendFetchError& error);

}  // namespace quillomar::host

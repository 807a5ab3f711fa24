#include "host/service/backend_error.h"

#include <fmt/format.h>

namespace quillomar::host {
namespace {

using namespace backend_call_error;
using namespace backend_fetch_error;

struct Message {
    std::string operator()(const ClientSetup& e) const { return "HTTP client setup failed: " + e.detail; }
    std::string operator()(const Network& e) const { return "network error: " + e.detail; }
    std::string operator()(const Status& e) const {
        return fmt::format("HTTP {}{}", e.status, e.body ? " " + base::printable(*e.body) : "");
    }
    std::string operator()(const BodyRead& e) const {
        return fmt::format("HTTP {}, reading the response body failed: {}", e.status, e.detail);
    }
    std::string operator()(const Backend& e) const { return message(e.error); }
    std::string operator()(const NotV4Schema& e) const {
        return fmt::format("served snapshot schema {} is not v4", base::debug(e.schema));
    }
    std::string operator()(const MalformedResponse& e) const {
        return "malformed response: " + base::printable(e.detail);
    }
    std::string operator()(const NoPinnedAnchor&) const {
        return "no pinned account anchor verifies the snapshot signature";
    }
};

}  // namespace

bool is_unanswered(const BackendCallError& error) {
    if (const auto* refused = std::get_if<Status>(&error)) return refused->status >= 500;
    return !std::holds_alternative<ClientSetup>(error);
}

std::string message(const BackendCallError& error) { return std::visit(Message{}, error); }
std::string message(const BackendFetchError& error) { return std::visit(Message{}, error); }

}  // namespace quillomar::host

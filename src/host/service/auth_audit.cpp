#include "host/service/auth_audit.h"

#include <fmt/format.h>

#include "base/environment.h"
#include "base/hex.h"
#include "base/http.h"
#include "base/json_record.h"

namespace quillomar::host {
namespace {

constexpr Duration kTimeout = 750ms;

struct AuditRecord {
    std::string host_id;
    std::string outcome;
    std::uint32_t failure_count;
    std::uint64_t remaining_ms;
    std::string peer;
    std::string throttle_key_hash;
    JSON_RECORD(AuditRecord, host_id, outcome, failure_count, remaining_ms, peer, throttle_key_hash)
};

}  // namespace

void audit_host_auth(const std::string& host_id, const base::IpAddress& peer, ByteView controller_key,
                     const AuthRefusal& refusal) {
    const auto url = base::trimmed_environment("QUILLOMAR_HOST_AUTH_AUDIT_URL");
    if (!url) return;
    const auto token = base::trimmed_environment("QUILLOMAR_HOST_AUTH_AUDIT_TOKEN");
    if (!token) {
        fmt::print(stderr, "host auth audit URL configured without QUILLOMAR_HOST_AUTH_AUDIT_TOKEN\n");
        return;
    }
    const AuditRecord record{host_id,          refusal.locked_out_ms ? "locked_out" : "denied",
                             refusal.failures, refusal.locked_out_ms.value_or(0),
                             peer.text(),      base::to_hex(controller_key)};
    const auto reply = base::HttpClient().send({.method = "POST",
                                                .url = *url,
                                                .headers = {{"x-internal-token", *token}},
                                                .body = base::write_json(record),
                                                .timeout = kTimeout});
    if (!reply) {
        fmt::print(stderr, "host auth audit send failed: {}\n", reply.error().message);
    } else if (!reply->ok()) {
        fmt::print(stderr, "host auth audit rejected with status {}\n", reply->status);
    }
}

}  // namespace quillomar::host

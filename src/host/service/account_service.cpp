#include "host/service/account_service.h"

#include <fmt/format.h>

#include "base/base64.h"
#include "base/build_info.h"
#include "base/json_record.h"
#include "base/suspension.h"
#include "platform/platform_name.h"

namespace quillomar::host {
namespace {

constexpr std::size_t kNonceLen = 18;
constexpr auto kOldServiceNotice = 600s;

struct DocumentTexts {
    std::string_view path;
    std::string_view domain;
    std::string_view older_domain;
    std::string_view refusal;  ///< error code of services that only support the older domain
};

DocumentTexts texts_of(HostDocumentKind kind) {
    switch (kind) {
        case HostDocumentKind::TrustSnapshot:
            return {"trust-snapshot", "ZQ-host-trust-fetch-v2", "ZQ-host-trust-fetch-v1",
                    "invalid_host_trust_fetch_signature"};
        case HostDocumentKind::EnrollmentBinding:
            return {"enrollment-binding", "ZQ-host-binding-fetch-v2", "ZQ-host-binding-fetch-v1",
                    "invalid_host_binding_fetch_signature"};
    }
    std::unreachable();
}

std::expected<base::HttpReply, BackendCallError> usable(
    std::expected<base::HttpReply, base::HttpError> reply) {
    if (reply) return *std::move(reply);
    const base::HttpError& error = reply.error();
    if (error.status != 0) return fail(backend_call_error::BodyRead{error.status, error.message});
    return fail(backend_call_error::Network{error.message});
}

}  // namespace

struct AccountService::Request {
    std::string host_id;
    std::string account_id;
    std::uint64_t timestamp_ms = 0;
    std::string nonce;
    std::optional<std::string> host_version = {};
    std::optional<std::string> platform = {};
    std::optional<std::string> status = {};
    std::string signature = {};
    JSON_RECORD(Request, host_id, account_id, timestamp_ms, nonce, host_version, platform, status, signature)

    /// The signature covers all fields, each on a separate line.
    void sign(std::string_view domain, const crypto::Secret32& key) {
        std::string preimage =
            fmt::format("{}\n{}\n{}\n{}\n{}", domain, account_id, host_id, timestamp_ms, nonce);
        for (const auto& field : {host_version, platform, status}) {
            if (field) preimage += "\n" + *field;
        }
        signature = base::to_base64(crypto::default_suite().ed25519_sign(key, bytes_of(preimage)));
    }
};

std::expected<base::HttpReply, BackendCallError> AccountService::fetch_host_document(
    HostDocumentKind kind, const std::stop_token& stop) const {
    const DocumentTexts texts = texts_of(kind);
    Request request = new_request();
    request.host_version = base::kVersion;
    request.platform = platform::kPlatformKey;
    request.sign(texts.domain, host_->secret_key);
    TRY(base::HttpReply reply, usable(post(texts.path, request, stop)));
    if (reply.status != 401) return reply;
    const auto refusal = base::read_json<ApiError>(reply.body);
    if (!refusal || refusal->error != texts.refusal) return reply;

    log_old_service(kind, refusal->error);
    Request older = new_request();
    older.sign(texts.older_domain, host_->secret_key);
    return usable(post(texts.path, older, stop));
}

std::expected<base::HttpReply, base::HttpError> AccountService::report_presence(
    const std::stop_token& stop) const {
    Request request = new_request();
    request.status = "online";
    request.sign("ZQ-host-presence-v1", host_->secret_key);
    return post("presence", request, stop);
}

AccountService::Request AccountService::new_request() const {
    std::array<std::uint8_t, kNonceLen> nonce;
    crypto::fill_random(nonce);
    return {.host_id = host_->device_id,
            .account_id = account_id_,
            .timestamp_ms = base::unix_time_ms(),
            .nonce = base::to_base64(nonce, base::Base64::UrlUnpadded)};
}

std::expected<base::HttpReply, base::HttpError> AccountService::post(std::string_view path,
                                                                     const Request& request,
                                                                     const std::stop_token& stop) const {
    return client_.send({.method = "POST",
                         .url = fmt::format("{}/api/me/hosts/{}/{}", base_url_, host_->device_id, path),
                         .body = base::write_json(request),
                         .timeout = timeout_},
                        stop);
}

void AccountService::log_old_service(HostDocumentKind kind, std::string_view code) const {
    const std::string document(texts_of(kind).path);
    const bool due = old_service_log_.change([&](base::DuplicateLogFilter& log) {
        return log.allows(document, {}, kOldServiceNotice, base::monotonic_now());
    });
    if (!due) return;
    fmt::print(
        stderr,
        "[fetch] {}: the API refused the v2 signature (401 {}); it looks like a pre-4.1.28 API. Retrying "
        "once with the v1 signature and a fresh nonce (this notice repeats at most every {}s)\n",
        document, code, kOldServiceNotice.count());
}

std::expected<base::Thread, base::IoError> start_presence(std::shared_ptr<const AccountService> service,
                                                          Duration interval) {
    auto report = [service = std::move(service), interval](const std::stop_token& stop) {
        do {
            const auto reply = service->report_presence(stop);
            if (!reply && reply.error().kind != base::HttpError::Kind::Stopped) {
                fmt::print(stderr, "[presence] send failed: {}\n", reply.error().message);
            } else if (reply && !reply->ok()) {
                fmt::print(stderr, "[presence] backend rejected host_id={} status={} {}\n",
                           service->host_id(), reply->status, base::http_status_phrase(reply->status));
            }
        } while (base::sleep_including_suspend(interval, stop));
    };
    return base::Thread::start("quillomar-host-presence", std::move(report));
}

}  // namespace quillomar::host

#include "host/daemon/account_link.h"

#include <fmt/format.h>

#include "host/admission/trust_worker.h"
#include "host/daemon/configuration.h"

namespace quillomar::host {
namespace {

using Host = std::shared_ptr<const transport::DeviceIdentity>;

constexpr Duration kMinDocumentTimeout = 5s;

/// Returns nullptr unless both the service and the account are configured.
std::shared_ptr<const AccountService> account_service(const Host& host, Duration timeout) {
    const auto url = backend_api_base();
    const auto account = presence_account_id();
    return url && account ? std::make_shared<const AccountService>(*url, *account, host, timeout) : nullptr;
}
std::shared_ptr<const AccountService> document_service(const Host& host) {
    return account_service(host, std::max(presence_timeout(), kMinDocumentTimeout));
}

void report_presence(const Host& host, std::vector<base::Thread>& threads) {
    if (const auto service = account_service(host, presence_timeout())) {
        if (auto thread = start_presence(service, presence_interval())) threads.push_back(*std::move(thread));
    } else if (!backend_api_base()) {
        fmt::print(stderr, "[presence] QUILLOMAR_BACKEND_API_BASE missing; backend heartbeat disabled\n");
    } else {
        fmt::print(
            stderr,
            "[presence] QUILLOMAR_BACKEND_API_BASE configured but neither QUILLOMAR_HOST_PRESENCE_ACCOUNT_ID "
            "nor QUILLOMAR_HOST_ACCOUNT_ID present; backend heartbeat disabled\n");
    }
}

std::optional<AdmissionBlockReason> missing_setting() {
    if (!backend_api_base()) return {{"backend_not_configured", "QUILLOMAR_BACKEND_API_BASE is not set"}};
    if (!presence_account_id()) {
        return {{"account_not_configured",
                 "neither QUILLOMAR_HOST_PRESENCE_ACCOUNT_ID nor QUILLOMAR_HOST_ACCOUNT_ID is set"}};
    }
    const auto keys = account_snapshot_verify_keys();
    if (!keys) {
        return {{"account_anchor_invalid",
                 "QUILLOMAR_ACCOUNT_SNAPSHOT_VERIFY_PUBKEYS_HEX is invalid: " + keys.error()}};
    }
    if (!keys->empty()) return std::nullopt;
    return {{"account_anchor_missing",
             "QUILLOMAR_ACCOUNT_SNAPSHOT_VERIFY_PUBKEYS_HEX is not set (no account anchor)"}};
}

}  // namespace

std::vector<base::Thread> start_account_threads(const Host& host,
                                                const std::shared_ptr<HostAdmission>& admission) {
    std::vector<base::Thread> threads;
    report_presence(host, threads);
    if (!trust_sync_preflight()) return threads;
    const SnapshotAccount account{*account_snapshot_verify_keys(), *host_account_id(),
                                  trust_account_number()};
    auto worker = TrustWorker::start({document_service(host), account, admission}, trust_sync_interval());
    if (worker) threads.push_back(*std::move(worker));
    return threads;
}

RegistrationPreparation::FetchMaterial admission_source(const Host& host) {
    if (const auto missing = missing_setting()) {
        return
            [missing](const std::stop_token&) -> RegistrationPreparation::Material { return fail(*missing); };
    }
    return [service = document_service(host), keys = *account_snapshot_verify_keys()](
               const std::stop_token& stop) { return fetch_admission_material(*service, keys, stop); };
}

}  // namespace quillomar::host

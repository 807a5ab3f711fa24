/*
 * Asks the client library once whether controller hardware is usable, and shares that answer with
 * every caller.
 */
#include "app/core/account/controller_capability_store.h"

#include "app/core/common/app_logger.h"
#include "app/core/common/coroutine.h"
#include "client/bridge/calls.h"

namespace quillomar::app {
namespace {

constexpr std::string_view kCheckFailed = "check_failed";

// Hardware counts as available only if the flag, the reason and a named backend agree. Available
// with reason "available" but an empty backend gives "check_failed".
ControllerHardwareCheck interpret_hardware_status(const bridge::ControllerHardwareStatus& status) {
    if (!status.available) return {false, status.reason, status.detail};
    if (status.reason == "available" && !status.backend.empty()) return {true, "available", status.detail};
    return {false, std::string(kCheckFailed),
            "incoherent answer: reason=" + status.reason + " backend=" + status.backend};
}

}  // namespace

QFuture<ControllerHardwareCheck> ControllerCapabilityStore::controller_hardware_status_cached() {
    // Keeps the future, not the result, so callers that arrive during the query join it. A failed
    // check is kept too and isn't repeated.
    if (!query_) query_ = query();
    return *query_;
}

QFuture<ControllerHardwareCheck> ControllerCapabilityStore::query() {
    const auto status = co_await library_.ask<call::controller_hardware_status>();
    ControllerHardwareCheck check{false, std::string(kCheckFailed), ""};
    if (status) {
        check = interpret_hardware_status(*status);
    } else {
        check.detail = status.error().toStdString();
    }
    // Set before changed() is emitted, so that receivers already find the new result.
    check_ = check;
    if (check.available) {
        log_info("trust", "controller hardware: available (" + check.detail + ")");
    } else {
        log_warn("trust", "controller hardware: UNAVAILABLE reason=" + check.reason +
                              " detail=" + check.detail + " — controller functions disabled");
    }
    Q_EMIT changed();
    co_return check;
}

}  // namespace quillomar::app

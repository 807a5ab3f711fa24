#include "app/core/account/controller_keys.h"

#include <fmt/format.h>

#include <cstdlib>
#include <utility>

#include "app/core/common/app_logger.h"
#include "client/bridge/calls.h"

namespace quillomar::app {
namespace {

constexpr int kExitForKeySafety = 70;

[[noreturn]] void exit_for_key_safety(const std::string& why) {
    fmt::print(stderr, "{}\n", why);
    log_error("trust", why);
    std::_Exit(kExitForKeySafety);
}

}  // namespace

void ControllerKeys::use_account(const std::string& account_id) {
    if (account_id_ == account_id) return;
    const auto device_key = library_.ask<call::trust_use_account>(account_id);
    if (!device_key)
        log_error("trust", "selecting the account's keys failed", device_key.error().toStdString());
    account_id_ = device_key ? std::optional(account_id) : std::nullopt;
    device_key_file_ = device_key.value_or("");
}

bool ControllerKeys::leave_shared_device_key() {
    if (!account_id_ || !library_.ask<call::trust_leave_shared_device_key>().value_or(false)) return false;
    use_account(*std::exchange(account_id_, std::nullopt));
    return true;
}

void ControllerKeys::forget_unlocked(std::string_view reason) {
    ++wipe_count_;
    std::string error;
    for (int attempt = 1; attempt <= 2; ++attempt) {
        const auto forgotten = library_.ask<call::trust_forget_unlocked_controller_keys>();
        if (forgotten) return;
        error = forgotten.error().toStdString();
        log_warn("trust", fmt::format("forgetUnlockedControllerKeys({}) attempt {} failed", reason, attempt),
                 error);
    }
    refuse_signing_or_exit(fmt::format("forget ({}) failed twice: {}", reason, error));
}

void ControllerKeys::refuse_signing_or_exit(const std::string& why) {
    signing_refused_ = true;
    const auto refused = library_.ask<call::trust_refuse_controller_key_signing>();
    if (!refused) {
        exit_for_key_safety(fmt::format(
            "Quillomar: the unlocked controller key could not be forgotten ({}) and signing could not be "
            "refused ({}). Exiting so the controller key cannot be used after sign-out.",
            why, refused.error().toStdString()));
    }
    log_error("trust", "W-3: controller key signing refused for this process", why);
}

std::int64_t ControllerKeys::signing_session() const {
    if (signing_refused_) return -1;
    return library_.ask<call::trust_controller_key_session>().value_or(-1);
}

}  // namespace quillomar::app

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "app/core/common/library.h"

namespace quillomar::app {

/// Controls access to the signed-in account's controller keys. No other account can use them, and they don't
/// stay unlocked after the session has ended.
class ControllerKeys {
 public:
    explicit ControllerKeys(Library& library) : library_(library) {}

    /// Selects the account's keys in the client library. The id is empty if no user is signed in, or if the
    /// account isn't known yet.
    void use_account(const std::string& account_id);
    /// Returns the path of the account's device key, which may not exist yet.
    const std::string& device_key_file() const { return device_key_file_; }
    /// Selects a new device key, because the current one belongs to another account. Returns false if the
    /// account has already done that.
    bool leave_shared_device_key();

    /// Wipes the unlocked keys. If that fails twice, disables signing for the rest of the process. If that
    /// fails, too, exits the process.
    void forget_unlocked(std::string_view reason);

    /// Returns the key session to pass to signing calls of the library. Returns -1, with which nothing is
    /// signed, if signing is disabled.
    std::int64_t signing_session() const;
    /// Returns how often the keys have been wiped. Operations that started before the last wipe must not sign
    /// anything.
    int wipe_count() const { return wipe_count_; }

 private:
    void refuse_signing_or_exit(const std::string& why);

    Library& library_;
    std::optional<std::string> account_id_;
    std::string device_key_file_;
    bool signing_refused_ = false;
    int wipe_count_ = 0;
};

}  // namespace quillomar::app

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "app/core/common/library.h"

namespace quillomar::app {

/// The keys of the account that is signed in. No other account can use them, and unlocked ones never outlive
/// the session.
class ControllerKeys {
 public:
    explicit ControllerKeys(Library& library) : library_(library) {}

    /// Selects the account's keys in the client library. The id is empty if nobody is signed in, or if the
    /// account isn't known yet.
    void use_account(const std::string& account_id);
    /// Returns the path of the account's device key, which may not exist yet.
    const std::string& device_key_file() const { return device_key_file_; }

    /// Wipes the unlocked keys. If that fails twice, nothing is signed any more in this process; and if even
    /// that can't be had, the process ends.
    void forget_unlocked(std::string_view reason);

    /// What the library's calls that sign are given; -1, which signs nothing, once signing is refused.
    std::int64_t session_or_none() const;
    /// So many times they have been wiped. What was begun before may sign nothing any more.
    int wipes() const { return wipes_; }

 private:
    void refuse_signing_or_exit(const std::string& why);

    Library& library_;
    std::optional<std::string> account_id_;
    std::string device_key_file_;
    bool signing_refused_ = false;
    int wipes_ = 0;
};

}  // namespace quillomar::app

#pragma once

#include <expected>
#include <filesystem>
#include <optional>
#include <string>

#include "transport/identity.h"

namespace quillomar::client {

/// The account whose keys this process uses, and the names of their files. Several users can sign in
/// alternately on one computer, but each account has its own keys: the first one in `device.key` and
/// `trust-state-v1.txt`, each other account in files whose names also contain its suffix.
struct AccountKeyFiles {
    std::optional<std::string> account_id = {};  ///< std::nullopt until an account is chosen
    std::string suffix = {};                     ///< empty for the first account

    /// Returns the files of the account that was chosen last. Thread-safe.
    static AccountKeyFiles current();
    /// Chooses the files for all later calls. Thread-safe.
    static void choose(AccountKeyFiles files);
    /// Returns the suffix of an account that isn't the first one.
    static std::string suffix_of(const std::string& account_id);

    std::expected<std::filesystem::path, transport::IdentityError> device_key() const;
};

}  // namespace quillomar::client

#include "client/trust/account_keys.h"

#include <fmt/format.h>

#include "client/keys/account_key_files.h"
#include "client/trust/trust_errors.h"
#include "client/trust/trust_state.h"

namespace quillomar::client {
namespace {

using std::filesystem::path;

bool file_exists(const path& file) {
    std::error_code unknown;
    return std::filesystem::exists(file, unknown);
}

/// Returns an empty string if no account has used the keys yet.
std::string owner_of(const TrustState& state) {
    if (state.controller && !state.controller->account_id.empty()) return state.controller->account_id;
    if (!state.account_id.empty()) return state.account_id;
    return state.latch ? state.latch->account_id : "";
}

/// Returns the state that this account had before another account's key took its place. Older versions kept
/// only one key for all accounts, and the previous one in a backup.
TrustState replaced_state_of(const std::string& account_id) {
    std::string latest;
    TrustState found;
    std::error_code failed;
    std::filesystem::directory_iterator entry(trust_state_path("").parent_path(), failed);
    for (; !failed && entry != std::filesystem::directory_iterator(); entry.increment(failed)) {
        const std::string name = entry->path().filename().string();
        if (!name.starts_with(kTrustStateBackup) || name <= latest) continue;
        const auto state = read_trust_state(entry->path());
        if (!state || !state->controller || state->controller->account_id != account_id) continue;
        latest = name;
        found = *state;
    }
    return found;
}

}  // namespace

std::expected<path, transport::IdentityError> use_account_keys(const std::string& account_id) {
    AccountKeyFiles files{account_id, AccountKeyFiles::suffix_of(account_id)};
    bool is_new = false;
    if (!file_exists(trust_state_path(files.suffix))) {
        const auto first = read_trust_state(trust_state_path(""));
        // If a damaged state doesn't name its account, it becomes the state of the account that replaces it.
        const std::string owner =
            first ? owner_of(*first)
                  : account_in_damaged_trust_state(trust_state_path("")).value_or(account_id);
        if (owner.empty() || owner == account_id) files.suffix.clear();
        is_new = owner != account_id;
    }
    AccountKeyFiles::choose(files);
    if (is_new && !account_id.empty()) {
        const auto record_owner = [&](TrustState& state) -> Outcome<TrustBridgeErrorInfo> {
            if (!files.suffix.empty()) state = replaced_state_of(account_id);
            state.account_id = account_id;
            return {};
        };
        // If this fails, the next sign-in tries again.
        if (const auto stored = change_trust_state(record_owner); !stored)
            fmt::print(stderr, "[Quillomar][trust] account not recorded: {}\n", stored.error().message);
    }
    return files.device_key();
}

Outcome<TrustBridgeErrorInfo> leave_shared_device_key() {
    const AccountKeyFiles shared = AccountKeyFiles::current();
    const std::string account_id = shared.account_id.value_or("");
    if (account_id.empty() || !shared.suffix.empty())
        return trust_error("account_mismatch", "this device key isn't shared");
    TRY(TrustState state, trust_state());
    // If the state couldn't be read when the user signed in, it may be another account's.
    const bool is_own = owner_of(state) == account_id;
    if (!is_own) state = replaced_state_of(account_id);
    state.account_id = account_id;

    AccountKeyFiles::choose({account_id, AccountKeyFiles::suffix_of(account_id)});
    const auto stored = change_trust_state([&](TrustState& separate) -> Outcome<TrustBridgeErrorInfo> {
        separate = state;
        return {};
    });
    if (!stored) {
        AccountKeyFiles::choose(shared);  // otherwise the account's controller key would seem to be missing
        return stored;
    }
    std::error_code ignored;  // the other account would then also get a new key
    if (is_own) std::filesystem::remove(trust_state_path(""), ignored);
    return {};
}

}  // namespace quillomar::client

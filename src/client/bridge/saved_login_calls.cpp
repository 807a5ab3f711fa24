#include "client/bridge/saved_login_calls.h"

#include <fmt/ranges.h>

#include <thread>

#include "base/guarded.h"
#include "base/make_leaked.h"
#include "client/account/login_companions.h"
#include "client/account/saved_login.h"
#include "client/bridge/account_sessions.h"
#include "client/bridge/call_errors.h"
#include "client/keys/signing_sessions.h"

namespace quillomar::client::bridge {
namespace {

using Kind = AccountError::Kind;
using std::filesystem::path;

/// Acquires the lock of the login's folder, unless this process already holds it. Blocks for up to 2 seconds
/// while another client holds it.
Outcome<AccountError> ensure_instance_lock(const path& login_path) {
    using Held = std::map<path, base::FileLock>;
    static auto& held = base::make_leaked<base::Guarded<Held>>();

    const path folder = login_path.has_parent_path() ? login_path.parent_path() : ".";
    const Instant deadline = base::monotonic_now() + 2s;
    while (!held.read([&](const Held& locks) { return locks.contains(folder); })) {
        auto lock = acquire_instance_lock(folder, Duration::zero());
        if (lock) {
            held.change([&](Held& locks) { locks.emplace(folder, *std::move(lock)); });
        } else if (lock.error().kind != Kind::AnotherInstanceRunning || base::monotonic_now() >= deadline) {
            return fail(lock.error());
        } else {
            std::this_thread::sleep_for(50ms);  // another thread of this process may be acquiring it, too
        }
    }
    return {};
}

/// Returns true if the saved login was unusable, and false if only its lock wasn't available.
bool was_unusable(const AccountError& error) {
    return error.kind == Kind::LegacySessionRemoved || error.kind == Kind::LegacySeedNotRemoved ||
           error.kind == Kind::SessionFileRemoved || error.kind == Kind::SessionFileNotRemoved;
}

AccountSessionResult result_of(const AccountResult<client::AccountSession>& restored,
                               const Outcome<AccountError>& lock) {
    if (!restored && was_unusable(restored.error())) return {.error = from_core(restored.error())};
    if (!lock) return {.error = from_core(lock.error())};
    if (restored) return {.session = from_core(*restored)};
    if (restored.error().kind == Kind::NoSessionFile) return {};
    return {.error = from_core(restored.error())};
}

}  // namespace

AccountSessionResult account_load_session(const std::string& path) {
    const auto lock = ensure_instance_lock(path);
    if (!lock && lock.error().kind == Kind::AnotherInstanceRunning) return {.error = from_core(lock.error())};
    const RestoredLogin restored = load_session_reporting(path);
    AccountSessionResult result = result_of(restored.session, lock);
    if (!restored.had_legacy_seed) return result;
    if (result.session) {
        result.error = AccountErrorInfo{AccountErrorKind::DecodeError, "legacy_totp_seed_scrubbed",
                                        "a legacy TOTP seed was found in the session file and removed"};
    }
    if (result.error) result.error->message.insert(0, "[legacy_totp_seed_found] ");
    return result;
}

Outcome<AccountError> account_save_session(const AccountSession& session, const std::string& path) {
    static auto& last_saved_user = base::make_leaked<base::Guarded<std::optional<std::string>>>();
    const client::AccountSession core = into_core(session);
    const auto user = core.user && core.has_token() ? std::optional(core.user->id) : std::nullopt;
    last_saved_user.change([&](std::optional<std::string>& last) {
        if (!user || user != last) SigningSessions::instance().forget_unlocked_keys();
        last = user;
    });

    TRY_DO(ensure_instance_lock(path));
    if (core.has_token()) return save_session(core, path);
    TRY(const std::vector<std::string> leftovers, discard_session_file_reporting(path));
    if (leftovers.empty()) return {};
    return account_error(Kind::LocalLogoutResidual, fmt::to_string(fmt::join(leftovers, "; ")));
}

}  // namespace quillomar::client::bridge

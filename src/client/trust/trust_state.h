#pragma once

#include <algorithm>
#include <functional>

#include "base/bytes.h"
#include "base/result.h"
#include "client/trust/trust_records.h"

/// The trust state of this computer: its controller key, the state of the key's enrolment, and the
/// controllers that the account trusts. Each account has its own file (AccountKeyFiles). Each call reads the
/// file again. A file that can't be read is an error, never an empty state.
namespace quillomar::client {

struct TrustState {
    std::optional<ControllerKeySummary> controller = {};
    Bytes controller_sealed_blob = {};  ///< empty if there is no key
    std::optional<ControllerEnrollmentSummary> enrollment = {};
    std::optional<TrustLatchBundle> latch = {};
    std::vector<std::string> verified_controller_pubkeys = {};
    std::string account_id = {};  ///< the account that uses the file; empty if no account has signed in yet

    bool operator==(const TrustState&) const = default;
};

std::expected<TrustState, TrustBridgeErrorInfo> trust_state();

/// Changes the state while holding a lock against other threads and processes. Stores nothing if `change`
/// fails.
using TrustStateChange = std::function<Outcome<TrustBridgeErrorInfo>(TrustState&)>;
Outcome<TrustBridgeErrorInfo> change_trust_state(const TrustStateChange& change);

/// Returns the file of the account with this suffix.
std::filesystem::path trust_state_path(std::string_view suffix);
/// Like trust_state(), but reads this file, which can also be a backup.
std::expected<TrustState, TrustBridgeErrorInfo> read_trust_state(const std::filesystem::path& path);

/// Beginning of the file names of backups. The time of the backup follows.
inline constexpr std::string_view kTrustStateBackup = "trust-state-v1.stale-controller-";
/// Copies the file to a backup next to it, and returns the backup's path, or std::nullopt if there is no
/// file. Call it from within a change.
std::expected<std::optional<std::string>, TrustBridgeErrorInfo> back_up_trust_state();

/// Returns the account that a damaged file still names, or std::nullopt.
std::optional<std::string> account_in_damaged_trust_state(const std::filesystem::path& path);
/// Moves a file that is damaged or belongs to another user to a backup, and replaces it with an empty state.
/// Unless the file names the signed-in account, the device key is also moved to a backup. Returns the path of
/// the file's backup, or std::nullopt if the file is valid, missing or can't be read at the moment.
std::expected<std::optional<std::string>, TrustBridgeErrorInfo> back_up_damaged_trust_state();

/// Decodes exactly 2 * `length` hexadecimal digits. Ignores whitespace around them.
std::expected<Bytes, TrustBridgeErrorInfo> parse_trust_hex(std::string_view text, std::size_t length);

/// Like parse_trust_hex(), but for a key or a digest, whose type determines the length.
template <typename Array>
std::expected<Array, TrustBridgeErrorInfo> parse_trust_array(std::string_view text) {
    Array array;
    TRY(const Bytes bytes, parse_trust_hex(text, array.size()));
    std::ranges::copy(bytes, array.begin());
    return array;
}
template <typename Array>
std::expected<std::vector<Array>, TrustBridgeErrorInfo> parse_trust_arrays(
    const std::vector<std::string>& texts) {
    std::vector<Array> arrays;
    for (const std::string& text : texts) {
        TRY(arrays.emplace_back(), parse_trust_array<Array>(text));
    }
    return arrays;
}

}  // namespace quillomar::client

#pragma once

#include <expected>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/rfc3339.h"

/// Stores the recovery codes of a new passkey on this computer until the user has confirmed them, because the
/// account service sends them only once.
namespace quillomar::app {

struct PendingPasskeyEnrolment {
    std::string api_base_url;
    std::string ack_token;  ///< authorizes the confirmation of the codes for some minutes; may be empty
    std::vector<std::string> recovery_codes;
    base::UtcTime created_at;
    std::optional<double> uptime_at_save = {};  ///< in seconds
    std::uint64_t generation = 0;               ///< the higher one of two files is newer
};

/// The state of a stored record.
struct PendingEnrolmentState {
    bool fresh = false;  ///< the codes can be confirmed
    bool clock_moved_back = false;
    bool stale = false;  ///< older than a week
};
/// `uptime` is the computer's uptime in seconds. Unlike the clock, it can't be changed by the user.
PendingEnrolmentState evaluate(const PendingPasskeyEnrolment& record, base::UtcTime now, double uptime);

/// Returns the stored record, if any. Renames a damaged file to `FILE.corrupt` and returns an error.
std::expected<std::optional<PendingPasskeyEnrolment>, std::string> load_pending_enrolment();
/// Returns the reason why the codes couldn't be stored.
std::expected<void, std::string> save_pending_enrolment(PendingPasskeyEnrolment record);
/// Returns an error unless all files have been removed.
std::expected<void, std::string> clear_pending_enrolment();

std::filesystem::path pending_enrolment_file();

}  // namespace quillomar::app

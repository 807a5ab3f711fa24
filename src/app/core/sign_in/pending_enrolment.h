#pragma once

#include <expected>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/rfc3339.h"

/// The recovery codes of a new passkey, kept on this computer until their owner has confirmed them: nobody
/// shows them a second time.
namespace quillomar::app {

struct PendingPasskeyEnrolment {
    std::string api_base_url;
    std::string ack_token;  ///< good for confirming the codes, for some minutes; may be empty
    std::vector<std::string> recovery_codes;
    base::UtcTime created_at;
    std::optional<double> uptime_at_save = {};  ///< in seconds
    std::uint64_t generation = 0;               ///< of two files the higher one is the newer
};

/// What a record is still good for.
struct PendingEnrolmentState {
    bool fresh = false;  ///< the codes can be confirmed
    bool clock_moved_back = false;
    bool stale = false;  ///< older than a week
};
/// `uptime` is that of the computer, in seconds. A clock may be set; the uptime can't.
PendingEnrolmentState evaluate(const PendingPasskeyEnrolment& record, base::UtcTime now, double uptime);

/// The record there is, if any. A damaged one is moved aside, to `FILE.corrupt`, and an error.
std::expected<std::optional<PendingPasskeyEnrolment>, std::string> load_pending_enrolment();
/// The error says why the codes aren't kept.
std::expected<void, std::string> save_pending_enrolment(PendingPasskeyEnrolment record);
/// Fails unless nothing is left.
std::expected<void, std::string> clear_pending_enrolment();

std::filesystem::path pending_enrolment_file();

}  // namespace quillomar::app

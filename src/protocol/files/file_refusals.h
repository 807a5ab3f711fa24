#pragma once

#include <string_view>

/// Bodies of a FileError with which a busy host refuses a request. The controller can repeat it a little
/// later.
namespace quillomar::protocol {

constexpr std::string_view kFileJobLimitReached = "file transfer job limit reached";
/// Sent only by older hosts.
constexpr std::string_view kTooManyFilesEnded = "too many file transfers ended in the last minute";
constexpr std::string_view kFileDigestWorkersBusy = "file digest workers busy";

constexpr bool is_passing_refusal(std::string_view text) {
    return text == kFileJobLimitReached || text == kTooManyFilesEnded || text == kFileDigestWorkersBusy;
}

}  // namespace quillomar::protocol

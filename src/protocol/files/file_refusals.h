#pragma once

#include <string_view>

/// Bodies of a FileError by which a host puts a file request off: it may be made again a little later.
namespace quillomar::protocol {

constexpr std::string_view kFileJobLimitReached = "file transfer job limit reached";
/// Of older hosts.
constexpr std::string_view kTooManyFilesEnded = "too many file transfers ended in the last minute";
constexpr std::string_view kFileDigestWorkersBusy = "file digest workers busy";

constexpr bool is_passing_refusal(std::string_view text) {
    return text == kFileJobLimitReached || text == kTooManyFilesEnded || text == kFileDigestWorkersBusy;
}

}  // namespace quillomar::protocol

#pragma once

#include <string>
#include <string_view>
#include <variant>

#include "base/debug_form.h"

namespace quillomar::host {

/// Reasons for which the host refuses a file request or a setting of its shared folder.
namespace file_dispatch_error {

struct DisabledModeMismatch {
    DEBUG_NAME(DisabledModeMismatch)
};
struct EnabledWithoutRootMode {
    DEBUG_NAME(EnabledWithoutRootMode)
};
struct EnabledWithoutRoots {
    DEBUG_NAME(EnabledWithoutRoots)
};
struct EmptyRootToken {
    DEBUG_NAME(EmptyRootToken)
};
struct InvalidRootToken {
    std::string token;
    DEBUG_PAYLOAD(InvalidRootToken, token)
};
struct EmptyRootPath {
    DEBUG_NAME(EmptyRootPath)
};
struct ZeroLimit {
    DEBUG_NAME(ZeroLimit)
};
struct QueueLimitBelowFileLimit {
    DEBUG_NAME(QueueLimitBelowFileLimit)
};
struct PermissionDenied {
    DEBUG_NAME(PermissionDenied)
};
struct UnsafePathComponent {
    DEBUG_NAME(UnsafePathComponent)
};
struct EmptySanitizedName {
    DEBUG_NAME(EmptySanitizedName)
};
struct UnsafeFileName {
    DEBUG_NAME(UnsafeFileName)
};
struct SymlinkDenied {
    DEBUG_NAME(SymlinkDenied)
};
struct NotRegularFile {
    DEBUG_NAME(NotRegularFile)
};
struct NotDirectory {
    DEBUG_NAME(NotDirectory)
};
struct NotWritable {
    DEBUG_NAME(NotWritable)
};
struct TooLarge {
    DEBUG_NAME(TooLarge)
};
struct DiskPreflightFailed {
    DEBUG_NAME(DiskPreflightFailed)
};
struct PageLimitExceeded {
    DEBUG_NAME(PageLimitExceeded)
};
/// Any other error of the file system, with the description of its kind, such as `entity not found`.
struct Io {
    std::string text;
    DEBUG_PAYLOAD(Io, text)
};

}  // namespace file_dispatch_error

using FileDispatchError =
    std::variant<file_dispatch_error::DisabledModeMismatch, file_dispatch_error::EnabledWithoutRootMode,
                 file_dispatch_error::EnabledWithoutRoots, file_dispatch_error::EmptyRootToken,
                 file_dispatch_error::InvalidRootToken, file_dispatch_error::EmptyRootPath,
                 file_dispatch_error::ZeroLimit, file_dispatch_error::QueueLimitBelowFileLimit,
                 file_dispatch_error::PermissionDenied, file_dispatch_error::UnsafePathComponent,
                 file_dispatch_error::EmptySanitizedName, file_dispatch_error::UnsafeFileName,
                 file_dispatch_error::SymlinkDenied, file_dispatch_error::NotRegularFile,
                 file_dispatch_error::NotDirectory, file_dispatch_error::NotWritable,
                 file_dispatch_error::TooLarge, file_dispatch_error::DiskPreflightFailed,
                 file_dispatch_error::PageLimitExceeded, file_dispatch_error::Io>;

/// A request that is refused, or a transfer that fails.
struct FileRefusal {
    std::string text;         ///< for the log
    std::string_view code{};  ///< sent to the controller instead, if set
    std::string_view text_for_controller() const { return code.empty() ? text : code; }
};

/// Returns a refusal with the text `step: error` and the code for this error.
FileRefusal refusal(std::string_view step, const FileDispatchError& error);

inline constexpr std::string_view kPermissionDenied = "permission_denied";

}  // namespace quillomar::host

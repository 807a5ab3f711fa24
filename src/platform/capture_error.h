#pragma once

#include <cstdint>
#include <string>
#include <variant>

#include "platform/capture_types.h"

namespace quillomar::platform {

/// The reason why the desktop couldn't be captured or controlled.
namespace capture_error {

struct PermissionDenied {
    CaptureResource resource;
    DEBUG_FIELDS(PermissionDenied, resource)
};
/// The display or device doesn't exist, or there is no desktop to capture.
struct DeviceUnavailable {
    std::string detail;
    DEBUG_FIELDS(DeviceUnavailable, detail)
};
struct CapabilityUnsupported {
    std::string what;
    DEBUG_FIELDS(CapabilityUnsupported, what)
};
/// The user of this computer has ended the capture.
struct StoppedByUser {
    DEBUG_NAME(StoppedByUser)
};
/// There is no new frame, because frames were dropped.
struct Backpressure {
    std::uint32_t dropped;
    DEBUG_FIELDS(Backpressure, dropped)
};
/// A system call failed. `code` is -1 if the system returned no error code.
struct OsError {
    static constexpr std::int32_t kTimedOut = -10002;  ///< no new frame or sound arrived in time

    std::int32_t code;
    std::string detail;
    DEBUG_FIELDS(OsError, code, detail)
};

}  // namespace capture_error

using CaptureError = std::variant<capture_error::PermissionDenied, capture_error::DeviceUnavailable,
                                  capture_error::CapabilityUnsupported, capture_error::StoppedByUser,
                                  capture_error::Backpressure, capture_error::OsError>;

inline bool is_timeout(const CaptureError& error) {
    const auto* os_error = std::get_if<capture_error::OsError>(&error);
    return os_error && os_error->code == capture_error::OsError::kTimedOut;
}

}  // namespace quillomar::platform

#pragma once

#include <gtest/gtest.h>

#include "pop/request_logs.h"

namespace quillomar::testing {

/// Starts to capture the relay's log. Call GetCapturedStderr() to get it. Contains the first messages of each
/// kind, even if earlier tests have flooded the log.
inline void capture_log() {
    pop::granted_log.reset();
    pop::refused_log.reset();
    ::testing::internal::CaptureStderr();
}

}  // namespace quillomar::testing

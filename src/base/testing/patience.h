#pragma once

#include <gtest/gtest.h>

#include <string_view>
#include <thread>

#include "base/clock.h"

namespace quillomar::testing {

/// Timeout for events that are certain to occur. Much longer than they take on a busy machine.
constexpr Duration kPatience = 30s;

/// Calls `ask` repeatedly until it returns true. After a timeout, the failure message contains `what`.
template <typename Ask>
::testing::AssertionResult comes_true(std::string_view what, Ask&& ask, Duration patience = kPatience) {
    for (const Instant end = base::monotonic_now() + patience; !ask();) {
        if (base::monotonic_now() >= end)
            return ::testing::AssertionFailure() << "timed out after " << patience / 1s << " s: " << what;
        std::this_thread::sleep_for(2ms);
    }
    return ::testing::AssertionSuccess();
}

}  // namespace quillomar::testing

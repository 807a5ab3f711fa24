#pragma once

#include <gtest/gtest.h>

#include <string_view>
#include <thread>

#include "base/clock.h"

namespace quillomar::testing {

/// Timeout for events that are certain to occur. Much longer than they take on a busy machine.
constexpr Duration kTimeout = 60s;

/// Calls `ask` repeatedly until it returns true. After a timeout, the failure message contains `what`.
template <typename Ask>
::testing::AssertionResult eventually(std::string_view what, Ask&& ask, Duration timeout = kTimeout) {
    for (const Instant end = base::monotonic_now() + timeout; !ask();) {
        if (base::monotonic_now() >= end)
            return ::testing::AssertionFailure() << "timed out after " << timeout / 1s << " s: " << what;
        std::this_thread::sleep_for(2ms);
    }
    return ::testing::AssertionSuccess();
}

/// Repeats `action` until it takes less than `limit`. On a busy machine, it may take longer a few times.
template <typename Action>
::testing::AssertionResult takes_less_than(Duration limit, Action&& action) {
    return eventually("an attempt that is fast enough", [&] {
        const Instant start = base::monotonic_now();
        action();
        return base::monotonic_now() - start < limit;
    });
}

}  // namespace quillomar::testing

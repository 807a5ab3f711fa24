#pragma once

#include <gtest/gtest.h>

#include <string_view>
#include <thread>

#include "base/clock.h"

namespace quillomar::testing {

/// For what is sure to come: far more than it takes on a busy machine.
constexpr Duration kPatience = 30s;

/// Asks again and again until it is so. If it never is, the failure says what was awaited.
template <typename Ask>
::testing::AssertionResult comes_true(std::string_view what, Ask&& ask, Duration patience = kPatience) {
    for (const Instant end = base::monotonic_now() + patience; !ask();) {
        if (base::monotonic_now() >= end)
            return ::testing::AssertionFailure() << "awaited in vain for " << patience / 1s << " s: " << what;
        std::this_thread::sleep_for(2ms);
    }
    return ::testing::AssertionSuccess();
}

}  // namespace quillomar::testing

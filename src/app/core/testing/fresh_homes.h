#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <optional>

#include "base/testing/temporary_folder.h"

namespace quillomar::app::testing {

/// Gives each test a new home folder. Tests find no settings of earlier tests, and don't change those of the
/// user who runs them.
class FreshHomes : public ::testing::EmptyTestEventListener {
 public:
    static void install() { ::testing::UnitTest::GetInstance()->listeners().Append(new FreshHomes); }

 private:
    FreshHomes() { replace(); }
    void OnTestStart(const ::testing::TestInfo&) override { replace(); }
    void replace() { ::setenv("HOME", home_.emplace().path().c_str(), 1); }

    std::optional<quillomar::testing::TemporaryFolder> home_;
};

}  // namespace quillomar::app::testing

#include "pop/request_logs.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace quillomar::pop {
namespace {

TEST(RequestLog, FloodOfOneKindDoesntHideOthers) {
    RequestLog log(10);
    ::testing::internal::CaptureStderr();
    for (int i = 0; i < 100; ++i) log.line("dropped {}\n", i);
    log.line("rejected {}\n", 1);
    const std::string printed = ::testing::internal::GetCapturedStderr();
    EXPECT_EQ(std::ranges::count(printed, '\n'), 11) << printed;
    EXPECT_TRUE(printed.ends_with("rejected 1\n"));
}

}  // namespace
}  // namespace quillomar::pop

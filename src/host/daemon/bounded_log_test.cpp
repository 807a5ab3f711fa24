#include "host/daemon/bounded_log.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include "base/clock.h"
#include "base/file_descriptor.h"

namespace quillomar::host {
namespace {

TEST(BoundedLog, DoesntWaitForAStuckReader) {
    int ends[2];
    ASSERT_EQ(::pipe(ends), 0);
    const base::FileDescriptor reader(ends[0]);
    const base::FileDescriptor writer(ends[1]);
    ASSERT_EQ(::fcntl(writer.get(), F_SETFL, O_NONBLOCK), 0);
    std::size_t waiting = 0;
    while (::write(writer.get(), "x", 1) == 1) ++waiting;
    ASSERT_EQ(::fcntl(writer.get(), F_SETFL, 0), 0);

    const std::string line = "nobody reads this";
    const base::FileDescriptor standard_error(::dup(STDERR_FILENO));
    ::dup2(writer.get(), STDERR_FILENO);
    const Instant start = base::monotonic_now();
    log_line_bounded(line);
    const Duration waited = base::monotonic_now() - start;
    ::dup2(standard_error.get(), STDERR_FILENO);
    EXPECT_GE(waited, 2s);
    EXPECT_LT(waited, 10s);

    char taken = 0;  // unblocks the writing thread
    for (waiting += line.size() + 1; waiting > 0; --waiting) ASSERT_EQ(::read(reader.get(), &taken, 1), 1);
    EXPECT_EQ(taken, '\n');
}

TEST(BoundedLog, WritesTheLine) {
    ::testing::internal::CaptureStderr();
    log_line_bounded("the end");
    EXPECT_EQ(::testing::internal::GetCapturedStderr(), "the end\n");
}

}  // namespace
}  // namespace quillomar::host

#include "protocol/files/file_progress.h"

#include <gtest/gtest.h>

namespace quillomar::protocol {
namespace {

TEST(FileProgress, WithoutFlowControlBlocksMustBeInOrderAndComplete) {
    FileProgress progress{.size = 2000};
    FileBlock first{{}, 0, 0, 2000, Bytes(1024)};
    FileBlock second{{}, 1, 1024, 2000, Bytes(976)};
    EXPECT_EQ(base::debug(progress.add(second)), "Err(NonContiguousBlock { expected: 0, actual: 1024 })");
    EXPECT_TRUE(progress.add(first));
    EXPECT_EQ(base::debug(progress.finish(2000)),
              "Err(StateViolation { state: Streaming, payload_type: FileDone })");
    EXPECT_TRUE(progress.add(second));
    EXPECT_FALSE(progress.finish(1999));
    EXPECT_TRUE(progress.finish(2000));
    EXPECT_FALSE(progress.finish(2000));
    EXPECT_TRUE(FileProgress{}.finish(0));
}

}  // namespace
}  // namespace quillomar::protocol

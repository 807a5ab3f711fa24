#include "base/io_error.h"

#include <gtest/gtest.h>

#include "base/debug_form.h"

namespace quillomar::base {
namespace {

TEST(IoError, PrintsAllFourKinds) {
    EXPECT_EQ(debug(IoError::os(2)),
              "Os { code: 2, kind: NotFound, message: \"No such file or directory\" }");
    EXPECT_EQ(debug(IoError::custom(IoErrorKind::Other, "x")), "Custom { kind: Other, error: \"x\" }");
    EXPECT_EQ(debug(IoError::fixed(IoErrorKind::UnexpectedEof, "failed to fill whole buffer")),
              "Error { kind: UnexpectedEof, message: \"failed to fill whole buffer\" }");
    EXPECT_EQ(debug(IoError::bare(IoErrorKind::TimedOut)), "Kind(TimedOut)");
}

}  // namespace
}  // namespace quillomar::base

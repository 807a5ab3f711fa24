#include "host/service/backend_error.h"

#include <gtest/gtest.h>

namespace quillomar::host {
namespace {

using namespace backend_call_error;
using namespace backend_fetch_error;

TEST(BackendError, ReadsAsASentence) {
    EXPECT_EQ(message(BackendCallError(Status{401, std::nullopt})), "HTTP 401");
    EXPECT_EQ(message(BackendCallError(Status{503, "try\nlater"})), "HTTP 503 try\\nlater");
    EXPECT_EQ(message(BackendCallError(BodyRead{200, "reset"})),
              "HTTP 200, reading the response body failed: reset");
    EXPECT_EQ(message(BackendFetchError(Backend{Network{"no route"}})), "network error: no route");
    EXPECT_EQ(message(BackendFetchError(NotV4Schema{"a\"b"})), "served snapshot schema \"a\\\"b\" is not v4");
}

}  // namespace
}  // namespace quillomar::host

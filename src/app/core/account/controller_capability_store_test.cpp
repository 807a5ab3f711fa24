#include "app/core/account/controller_capability_store.h"

#include <gtest/gtest.h>

#include "app/core/testing/fake_library.h"
#include "app/core/testing/result.h"

namespace quillomar::app::testing {
namespace {

TEST(ControllerCapabilityStoreTest, QueriesTheLibraryOnce) {
    FakeLibrary library;
    ControllerCapabilityStore store(library);
    auto first = store.controller_hardware_status_cached();
    auto second = store.controller_hardware_status_cached();
    library.answer<call::controller_hardware_status>(
        {.available = true, .reason = "available", .backend = "", .detail = "x"});
    EXPECT_FALSE(result(first).available);
    EXPECT_EQ(result(second).detail, "incoherent answer: reason=available backend=");
    EXPECT_EQ(result(store.controller_hardware_status_cached()).reason, "check_failed");
    EXPECT_EQ(library.calls<call::controller_hardware_status>().size(), 1);
}

}  // namespace
}  // namespace quillomar::app::testing

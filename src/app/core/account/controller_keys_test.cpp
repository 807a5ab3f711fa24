#include "app/core/account/controller_keys.h"

#include <gtest/gtest.h>

#include "app/core/testing/fake_library.h"

namespace quillomar::app::testing {
namespace {

TEST(ControllerKeysTest, RefusesToSignIfTheKeysCantBeForgotten) {
    FakeLibrary library;
    ControllerKeys keys(library);
    library.fail_call<call::trust_forget_unlocked_controller_keys>("stuck");
    keys.forget_unlocked("test");
    EXPECT_EQ(keys.signing_session(), 0) << "the second attempt has succeeded";

    for (int i = 0; i < 2; ++i) library.fail_call<call::trust_forget_unlocked_controller_keys>("stuck");
    keys.forget_unlocked("test");
    EXPECT_EQ(library.calls<call::trust_refuse_controller_key_signing>().size(), 1);
    EXPECT_EQ(keys.signing_session(), -1);
}

}  // namespace
}  // namespace quillomar::app::testing

#include "app/core/settings/relay_nodes.h"

#include <gtest/gtest.h>

#include "app/core/testing/fake_library.h"
#include "app/core/testing/result.h"

namespace quillomar::app::testing {
namespace {

TEST(RelayNodesTest, KeepsThePreviousRelaysIfARefreshFails) {
    FakeLibrary library;
    RelayNodes relays{library};
    const bridge::PopMetadata frankfurt{"eu-1", "", "192.0.2.1:443", "", true};
    const bridge::SelectedPop selected{frankfurt, {}, {}, {}};
    library.answer<call::pop_selector_list_pops>({frankfurt});
    library.answer<call::pop_selector_current_selection>(selected);
    result(relays.refresh_relay_nodes());
    ASSERT_EQ(relays.nodes().size(), 1u);
    EXPECT_EQ(relays.nodes()[0].address, "192.0.2.1:443");
    EXPECT_EQ(relays.current_region(), "eu-1");

    const auto again = relays.refresh_relay_nodes();
    EXPECT_TRUE(relays.loading());
    library.answer<call::pop_selector_list_pops>({});
    library.fail_call<call::pop_selector_current_selection>("gone");
    result(again);
    EXPECT_FALSE(relays.loading());
    EXPECT_EQ(relays.nodes().size(), 1u);
}

}  // namespace
}  // namespace quillomar::app::testing

#include "transport/persisted_selection.h"

#include <gtest/gtest.h>

namespace quillomar::transport {
namespace {

TEST(PersistedPopSelection, RoundTrips) {
    const PersistedPopSelection selection{"HK", 1'700'000'000};
    EXPECT_EQ(selection.encode(), "selected_pop=HK\nselected_at=1700000000\n");
    EXPECT_EQ(PersistedPopSelection::decode(selection.encode()), selection);
    EXPECT_EQ(PersistedPopSelection::decode("#\r\nselected_at=+42\r\nselected_pop=SG\r\n"),
              (PersistedPopSelection{"SG", 42}));
    for (const char* bad : {"", "selected_pop=HK\n", "selected_pop=HK\nselected_at=\n",
                            "selected_at=-1\nselected_pop=HK\n", "selected_at=+\nselected_pop=HK\n"}) {
        EXPECT_FALSE(PersistedPopSelection::decode(bad)) << bad;
    }
}

}  // namespace
}  // namespace quillomar::transport

#include "app/core/settings/transmit_resolution_store.h"

#include <gtest/gtest.h>

#include "app/core/testing/result.h"
#include "base/files.h"
#include "base/stored_file.h"

namespace quillomar::app::testing {
namespace {

using enum TransmitResolutionMode;

TEST(TransmitResolutionStore, SavesTheMode) {
    const auto path = base::application_support_folder() / "transmit_resolution.json";
    EXPECT_TRUE(base::store_file(path, bytes_of(R"({"mode":"Native"})")));
    TransmitResolutionStore store;
    EXPECT_EQ(store.mode(), Auto);
    store.set_transmit_resolution_mode(Native);
    EXPECT_TRUE(wait_until([&] { return base::read_text_file(path, 100) == R"({"mode":"native"})"; }));
    EXPECT_EQ(TransmitResolutionStore().mode(), Native);
}

}  // namespace
}  // namespace quillomar::app::testing

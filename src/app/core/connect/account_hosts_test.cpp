#include "app/core/connect/account_hosts.h"

#include <gtest/gtest.h>

namespace quillomar::app {
namespace {

TEST(AccountHosts, AcceptAllSpellingsOfTheFields) {
    const auto hosts = read_account_hosts(
        R"({"items":[{"host_id":"a","hostId":null,"displayId":"12345678","display_id":"2","online":true},{}]})");
    ASSERT_TRUE(hosts) << hosts.error().text();
    ASSERT_EQ(hosts->size(), 2);
    EXPECT_EQ((*hosts)[0].host_id, "a");
    EXPECT_EQ((*hosts)[0].display_id, "12345678");
    EXPECT_EQ((*hosts)[0].device_label, std::nullopt);
    EXPECT_EQ((*hosts)[1].host_id, "");

    for (const char* const none : {"{}", R"({"items":null})"}) EXPECT_TRUE(read_account_hosts(none)->empty());
    for (const char* const broken : {"[]", R"({"items":[{"hostId":7}]})"})
        EXPECT_FALSE(read_account_hosts(broken)) << broken;
}

}  // namespace
}  // namespace quillomar::app

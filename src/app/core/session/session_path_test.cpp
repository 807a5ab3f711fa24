#include "app/core/session/session_path.h"

#include <gtest/gtest.h>

namespace quillomar::app {
namespace {

std::string connected(const std::string& fields) {
    return R"({"timestamp_us":1,"event":"connect_success","fields":)" + fields + "}";
}

TEST(SessionPathTest, BelongsToTheNewestConnection) {
    const std::string direct = connected(R"([{"name":"connection_path","value":"direct"}])");
    const std::string relay = connected(
        R"([{"name":"relay_addr","value":"192.0.2.1:1"},{"name":"connection_path","value":"relay"}])");
    const std::string other =
        R"({"timestamp_us":2,"event":"probe","fields":[{"name":"connection_path","value":"none"}]})";
    EXPECT_EQ(read_connection_path("[" + direct + "," + relay + "," + other + "]"), "relay");
    EXPECT_EQ(read_connection_path("[" + relay + "," + direct + "]"), "direct");
    EXPECT_EQ(read_connection_path("[" + direct + "," + connected("7") + "]"), std::nullopt);
    for (const char* const nothing : {"", "[", "{}", "[]", "[7]"})
        EXPECT_EQ(read_connection_path(nothing), std::nullopt) << nothing;
}

}  // namespace
}  // namespace quillomar::app

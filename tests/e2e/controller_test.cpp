#include <fmt/format.h>
#include <gtest/gtest.h>

#include "base/files.h"
#include "base/testing/loopback.h"
#include "program.h"

namespace quillomar::e2e {
namespace {

TEST(ControllerTest, HidesSecretsFromOtherUsersOfTheComputer) {
    const base::UdpSocket host = testing::loopback_socket();
    const Program controller(
        {CONTROLLER_PROGRAM, std::string(32, 'a'), host.local_address()->text(), "--password=correct horse"});
    std::array<std::uint8_t, 2000> first_message;
    ASSERT_TRUE(host.receive_from(first_message, base::monotonic_now() + 30s));
    const auto arguments = base::read_text_file(fmt::format("/proc/{}/cmdline", controller.id()), 4096);
    ASSERT_TRUE(arguments);
    EXPECT_NE(arguments->find("--password="), std::string::npos);
    EXPECT_EQ(arguments->find("horse"), std::string::npos);
}

}  // namespace
}  // namespace quillomar::e2e

#include "base/environment.h"

#include <gtest/gtest.h>

#include "base/testing/environment.h"

namespace quillomar::base {
namespace {

constexpr const char* kVariable = "QUILLOMAR_TEST_SETTING";

TEST(Environment, DistinguishesUnsetFromEmpty) {
    testing::ScopedEnvironment variables;
    variables.unset(kVariable);
    EXPECT_EQ(environment(kVariable), std::nullopt);
    variables.set(kVariable, " \t");
    EXPECT_EQ(environment(kVariable), " \t");
    EXPECT_EQ(trimmed_environment(kVariable), std::nullopt);
    variables.set(kVariable, "\n7 ");
    EXPECT_EQ(trimmed_environment(kVariable), "7");
    variables.set(kVariable, "\xFF");
    EXPECT_EQ(environment(kVariable), std::nullopt);
}

TEST(Environment, VariableOverridesTheLocationOfAStateFile) {
    testing::ScopedEnvironment variables;
    variables.set("HOME", "/home/ada");
    EXPECT_EQ(state_file(kVariable, "host.json"), "/home/ada/.quillomar/host.json");
    variables.set(kVariable, "/elsewhere");
    EXPECT_EQ(state_file(kVariable, "host.json"), "/elsewhere");
    variables.unset(kVariable);
    set_data_home("/media/ada");
    EXPECT_EQ(state_file(kVariable, "host.json"), "/media/ada/.quillomar/host.json");
    EXPECT_EQ(application_support_folder(), "/media/ada/Library/Application Support/Quillomar");
    set_data_home(std::nullopt);
    variables.set("HOME", "");
    EXPECT_EQ(state_file(kVariable, "host.json"), std::nullopt)
        << "must not fall back to the working directory";
    variables.unset("HOME");
    EXPECT_EQ(state_file(kVariable, "host.json"), std::nullopt);
}

}  // namespace
}  // namespace quillomar::base

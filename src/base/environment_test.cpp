#include "base/environment.h"

#include <gtest/gtest.h>

#include <cstdlib>

namespace quillomar::base {
namespace {

constexpr const char* kVariable = "QUILLOMAR_TEST_SETTING";

TEST(Environment, DistinguishesUnsetFromEmpty) {
    ::unsetenv(kVariable);
    EXPECT_EQ(environment(kVariable), std::nullopt);
    ::setenv(kVariable, " \t", 1);
    EXPECT_EQ(environment(kVariable), " \t");
    EXPECT_EQ(trimmed_environment(kVariable), std::nullopt);
    ::setenv(kVariable, "\n7 ", 1);
    EXPECT_EQ(trimmed_environment(kVariable), "7");
    ::setenv(kVariable, "\xFF", 1);
    EXPECT_EQ(environment(kVariable), std::nullopt);
    ::unsetenv(kVariable);
}

TEST(Environment, VariableOverridesTheLocationOfAStateFile) {
    std::string home = environment("HOME").value_or("");
    ::setenv("HOME", "/home/ada", 1);
    EXPECT_EQ(state_file(kVariable, "host.json"), "/home/ada/.quillomar/host.json");
    ::setenv(kVariable, "/elsewhere", 1);
    EXPECT_EQ(state_file(kVariable, "host.json"), "/elsewhere");
    ::unsetenv(kVariable);
    set_data_home("/media/ada");
    EXPECT_EQ(state_file(kVariable, "host.json"), "/media/ada/.quillomar/host.json");
    EXPECT_EQ(application_support_folder(), "/media/ada/Library/Application Support/Quillomar");
    set_data_home(std::nullopt);
    ::setenv("HOME", "", 1);
    EXPECT_EQ(state_file(kVariable, "host.json"), std::nullopt)
        << "must not fall back to the working directory";
    ::unsetenv("HOME");
    EXPECT_EQ(state_file(kVariable, "host.json"), std::nullopt);
    ::setenv("HOME", home.c_str(), 1);
}

}  // namespace
}  // namespace quillomar::base

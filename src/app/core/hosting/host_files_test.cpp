#include "app/core/hosting/host_files.h"

#include <gtest/gtest.h>

#include <fstream>

#include "base/testing/temporary_folder.h"

namespace quillomar::app::testing {
namespace {

class HostFilesTest : public ::testing::Test {
 protected:
    std::filesystem::path write(const std::string& text) const {
        std::ofstream(folder / "file") << text;
        return folder / "file";
    }

    quillomar::testing::TemporaryFolder folder;
};

TEST_F(HostFilesTest, ReadsOnlyValidStatusFiles) {
    const std::string status =
        R"({"schema_version":1,"pid":7,"started_at_ms":1000,"written_at_ms":5000,"host_version":"1.2.3",)"
        R"("bind_addr":"0.0.0.0:21230","pops":[{"region":"fra","relay_live":true,"last_echo_at_ms":null}],)"
        R"("trust":{"verified":true,"epoch":4,"controllers":2},"registration":{"mode":"all_pops"}})";
    const auto read = read_host_runtime_status(write(status));
    ASSERT_TRUE(read);
    EXPECT_EQ(read->pops[0].region, "fra");
    EXPECT_EQ(read->trust.controllers, 2);
    EXPECT_FALSE(read->lan_addr);

    const auto changed = [&](const std::string& old, const std::string& now) {
        return std::string(status).replace(status.find(old), old.size(), now);
    };
    EXPECT_FALSE(read_host_runtime_status(write(changed("\"schema_version\":1", "\"schema_version\":2"))));
    EXPECT_FALSE(read_host_runtime_status(write(changed("\"pid\":7,", ""))));
    EXPECT_FALSE(read_host_runtime_status(write(changed("\"epoch\":4", "\"epoch\":\"4\""))));
    EXPECT_FALSE(read_host_runtime_status(folder / "missing"));
    EXPECT_TRUE(read_host_runtime_status(write(status + std::string(262144 - status.size(), ' '))));
    EXPECT_FALSE(read_host_runtime_status(write(status + std::string(262145 - status.size(), ' '))));
}

TEST_F(HostFilesTest, ReadsTheEndOfALog) {
    std::string lines;
    for (int i = 1; i <= 300; ++i) lines += "line " + std::to_string(i) + "\n";
    const QStringList tail = read_helper_log_tail(write(lines));
    EXPECT_EQ(tail.size(), 200);
    EXPECT_EQ(tail.front(), "line 101");
    EXPECT_EQ(tail.back(), "line 300");

    EXPECT_EQ(read_helper_log_tail(write(std::string(262144, 'x') + "\nwhole \377 line")),
              QStringList{QString("whole %1 line").arg(QChar(QChar::ReplacementCharacter))});
    EXPECT_TRUE(read_helper_log_tail(write("")).empty());
    EXPECT_TRUE(read_helper_log_tail(folder.path()).empty());
}

}  // namespace
}  // namespace quillomar::app::testing

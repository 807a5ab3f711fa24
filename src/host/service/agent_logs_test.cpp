#include "host/service/agent_logs.h"

#include <fcntl.h>
#include <gtest/gtest.h>

#include "base/files.h"
#include "base/testing/temporary_folder.h"

namespace quillomar::host {
namespace {

TEST(AgentLogs, RotateALongFile) {
    const testing::TemporaryFolder folder;
    const auto file = folder / "host.err.log", old = folder / "host.err.log.old";
    const auto open = [&] { return base::open_file(file, O_WRONLY | O_CREAT | O_APPEND, 0600).value(); };
    const base::FileDescriptor stream = open();
    const auto print = [&](std::string_view line) {
        ASSERT_TRUE(base::write_all(stream, bytes_of(line)));
        limit_log(stream.get(), file, 10);
    };
    const auto text = [](const auto& path) { return base::read_text_file(path, 1000).value_or("none"); };

    print("short\n");
    EXPECT_EQ(text(old), "none");
    print("the first\n");
    EXPECT_EQ(text(old), "short\nthe first\n");
    EXPECT_EQ(text(file), "");
    print("the second one\n");
    EXPECT_EQ(text(old), "the second one\n");
    print("after it\n");
    EXPECT_EQ(text(file), "after it\n");

    const base::FileDescriptor elsewhere = base::open_file(folder / "own", O_WRONLY | O_CREAT, 0600).value();
    limit_log(elsewhere.get(), file, 1);
    EXPECT_EQ(text(file), "after it\n") << "the stream isn't the log file";
}

}  // namespace
}  // namespace quillomar::host

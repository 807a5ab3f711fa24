#include "host/service/program_update.h"

#include <gtest/gtest.h>

#include <fstream>

#include "base/testing/temporary_folder.h"

namespace quillomar::host {
namespace {

TEST(ProgramUpdate, IsReportedOnceTheNewProgramIsComplete) {
    const testing::TemporaryFolder folder;
    const auto program = folder / "program";
    std::ofstream(program) << "old";
    ProgramUpdate update(program);
    Instant now = base::monotonic_now();
    const auto available = [&] { return update.available(now += 2s); };
    const auto write_after = [&](std::chrono::seconds seconds) {
        std::filesystem::last_write_time(program, std::filesystem::last_write_time(program) + seconds);
    };

    EXPECT_FALSE(available() || available());
    write_after(1s);
    EXPECT_FALSE(available());
    write_after(1s);
    EXPECT_FALSE(available()) << "the file may still be written";
    EXPECT_TRUE(available());
    EXPECT_FALSE(update.available(now + 1s)) << "checked too soon after the last check";
    EXPECT_TRUE(available()) << "reported again in case the caller couldn't act on it";
    std::filesystem::remove(program);
    EXPECT_FALSE(available() || available());
}

}  // namespace
}  // namespace quillomar::host

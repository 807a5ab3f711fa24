#include "host/service/program_update.h"

#include <gtest/gtest.h>

#include <fstream>

#include "base/testing/temporary_folder.h"

namespace quillomar::host {
namespace {

TEST(ProgramUpdate, IsANewProgramThatIsWhole) {
    const testing::TemporaryFolder folder;
    const auto program = folder / "program";
    std::ofstream(program) << "old";
    ProgramUpdate update(program);
    Instant now = base::monotonic_now();
    const auto arrived = [&] { return update.arrived(now += 2s); };
    const auto write_after = [&](std::chrono::seconds seconds) {
        std::filesystem::last_write_time(program, std::filesystem::last_write_time(program) + seconds);
    };

    EXPECT_FALSE(arrived() || arrived());
    write_after(1s);
    EXPECT_FALSE(arrived());
    write_after(1s);
    EXPECT_FALSE(arrived()) << "it is being written";
    EXPECT_TRUE(arrived());
    EXPECT_FALSE(update.arrived(now + 1s)) << "nobody looks";
    EXPECT_TRUE(arrived()) << "again, for whoever couldn't heed it";
    std::filesystem::remove(program);
    EXPECT_FALSE(arrived() || arrived());
}

}  // namespace
}  // namespace quillomar::host

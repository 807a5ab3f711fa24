/*
 * Tests advancing the restart epoch with real files in a temporary folder. The number is read from
 * one file, raised by one and written back, while a lock file beside it holds the owner's process
 * id for as long as the returned object lives. The tests prepare these files by hand, then compare
 * the result or error text and what is left on disk.
 */
#include "pop/federation/restart_epoch.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>

#include "base/testing/temporary_folder.h"

namespace quillomar::pop {
namespace {

class RestartEpochTest : public ::testing::Test {
 protected:
    static void write(const std::filesystem::path& path, std::string_view text) {
        std::ofstream(path) << text;
    }
    static std::string read(const std::filesystem::path& path) {
        return base::read_text_file(path, 100).value();
    }
    // Returns the error text, or "" on success. A successful epoch is destroyed on return together
    // with its lock, so a later call isn't blocked by an earlier one.
    std::string failure() {
        auto epoch = advance_restart_epoch(file);
        return epoch ? "" : std::visit([](const auto& error) { return error.text(); }, epoch.error());
    }

    testing::TemporaryFolder folder;
    std::filesystem::path file = folder / "SG.restart_epoch";
    std::filesystem::path lock_file = folder / "SG.lock";
};

TEST_F(RestartEpochTest, IncreasesWithEachStart) {
    // Leading blanks, a plus sign and a newline are accepted, but the number is written back in
    // plain form: "  +41\n" becomes "42\n".
    write(file, "  +41\n");
    {
        auto epoch = advance_restart_epoch(file);
        ASSERT_TRUE(epoch);
        EXPECT_EQ(epoch->value, 42u);
        EXPECT_EQ(read(file), "42\n");
        EXPECT_EQ(read(lock_file), std::to_string(::getpid()) + "\n");
    }
    EXPECT_FALSE(std::filesystem::exists(lock_file));
    EXPECT_EQ(advance_restart_epoch(file)->value, 43u);
}

TEST_F(RestartEpochTest, IsntReplacedIfItCantBeTrusted) {
    EXPECT_EQ(failure(), "restart epoch file missing: " + file.string());
    EXPECT_FALSE(std::filesystem::exists(file));
    // The last text is 2^64, one more than 64 bits can hold, so it counts as corrupt and not as an
    // overflow.
    for (const char* text : {"", "+", "-1", "0x10", "12a", "18446744073709551616"}) {
        write(file, text);
        EXPECT_EQ(failure(), "restart epoch file corrupt: " + file.string()) << text;
        EXPECT_EQ(read(file), text);
    }
    // This is 2^64 - 1, which can still be parsed but has no successor.
    write(file, "18446744073709551615");
    EXPECT_EQ(failure(), "restart epoch overflow");
    EXPECT_FALSE(std::filesystem::exists(lock_file));
}

TEST_F(RestartEpochTest, IsLockedByTheRunningRelay) {
    write(file, "1");
    // The parent process is running and isn't this process, so its id stands for another live
    // relay.
    write(lock_file, std::to_string(::getppid()));
    EXPECT_EQ(failure(), "restart epoch locked by another instance: " + lock_file.string());

    const pid_t ended = ::fork();
    if (ended == 0) ::_exit(0);
    // Until it is waited for, an ended child still occupies its process id and would look alive.
    ASSERT_EQ(::waitpid(ended, nullptr, 0), ended);
    write(lock_file, std::to_string(ended));
    EXPECT_EQ(failure(), "");
}

TEST_F(RestartEpochTest, IgnoresAnOldEmptyLockFile) {
    write(file, "1");
    write(lock_file, "");
    EXPECT_EQ(failure(), "restart epoch locked by another instance: " + lock_file.string())
        << "a relay that is starting could be about to write its process id";
    std::filesystem::last_write_time(lock_file, std::filesystem::file_time_type::clock::now() - 11s);
    EXPECT_EQ(failure(), "");
    EXPECT_FALSE(std::filesystem::exists(lock_file));
}

}  // namespace
}  // namespace quillomar::pop

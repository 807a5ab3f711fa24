#include "base/file_lock.h"

#include <atomic>
#include <fstream>
#include <thread>

#include "base/testing/refused_calls.h"
#include "base/testing/temporary_folder.h"
#include "base/thread.h"

namespace quillomar::base {
namespace {

namespace fs = std::filesystem;
using testing::TemporaryFolder;

TEST(FileLock, IsExclusive) {
    TemporaryFolder folder;
    fs::path path = folder / "lock";
    std::optional held = FileLock::acquire(path, 0s);
    ASSERT_TRUE(held->has_value());
    EXPECT_EQ(debug(FileLock::acquire(path, 60ms).error()), "Busy");
    auto releasing = Thread::start("release", [&] {
        std::this_thread::sleep_for(20ms);
        held.reset();
    });
    EXPECT_TRUE(FileLock::acquire(path, 10s));
    EXPECT_TRUE(std::holds_alternative<FileLock::OpenFailed>(FileLock::acquire(path / "x", 0s).error()));
}

TEST(FileLock, RemovesTheFileThatItCreated) {
    TemporaryFolder folder;
    fs::path path = folder / "lock";
    {
        auto held = FileLock::acquire_by_creating(path, 0s);
        ASSERT_TRUE(held);
        EXPECT_EQ(debug(FileLock::acquire_by_creating(path, 60ms).error()), "Busy");
        fs::last_write_time(path, fs::file_time_type::clock::now() - 11s);
        EXPECT_EQ(debug(FileLock::acquire_by_creating(path, 0s).error()), "Busy");
    }
    EXPECT_FALSE(fs::exists(path));

    std::optional stale = FileLock::acquire_by_creating(path, 0s);
    fs::remove(path);
    auto next = FileLock::acquire_by_creating(path, 0s);
    stale.reset();
    EXPECT_TRUE(fs::exists(path));
}

TEST(FileLock, AbandonedLockFileIsHonouredForAWhile) {
    TemporaryFolder folder;
    fs::path path = folder / "lock";
    std::ofstream(path).close();
    EXPECT_EQ(debug(FileLock::acquire_by_creating(path, 0s).error()), "Busy");
    fs::last_write_time(path, fs::file_time_type::clock::now() - 11s);
    EXPECT_TRUE(FileLock::acquire_by_creating(path, 0s));
    EXPECT_FALSE(fs::exists(path));
}

TEST(FileLock, FilesCanBeChangedOnFileSystemsWithoutLocks) {
    TemporaryFolder folder;
    testing::without_file_locks([&] {
        EXPECT_TRUE(FileLock::acquire_to_change(folder / "stored"));
        EXPECT_TRUE(FileLock::acquire_by_creating(folder / "lock", 0s));
        EXPECT_TRUE(
            std::holds_alternative<FileLock::LockFailed>(FileLock::acquire(folder / "lock", 0s).error()));
    });
}

TEST(FileLock, OnlyOneOfManyThreadsHoldsIt) {
    TemporaryFolder folder;
    std::atomic<int> holders = 0;
    std::vector<std::thread> threads(4);
    for (std::thread& thread : threads) {
        thread = std::thread([&] {
            for (int turn = 0; turn < 20; ++turn) {
                auto held = FileLock::acquire_by_creating(folder / "lock", 0s);
                if (!held) continue;
                EXPECT_EQ(++holders, 1);
                --holders;
            }
        });
    }
    for (std::thread& thread : threads) thread.join();
    EXPECT_FALSE(fs::exists(folder / "lock"));
}

}  // namespace
}  // namespace quillomar::base

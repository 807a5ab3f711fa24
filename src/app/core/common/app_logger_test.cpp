#include "app/core/common/app_logger.h"

#include <gtest/gtest.h>

#include <fstream>

#include "base/files.h"
#include "base/testing/environment.h"
#include "base/testing/temporary_folder.h"

namespace quillomar::app::testing {
namespace {

using quillomar::testing::ScopedEnvironment;
using quillomar::testing::TemporaryFolder;

std::string content(const std::filesystem::path& file) {
    return base::read_text_file(file, 1 << 22).value_or("");
}

TEST(AppLogger, WritesEachEntryOnOneLine) {
    const QDateTime time(QDate(2027, 1, 2), QTime(3, 4, 5, 6));
    const auto line = [&](auto... texts) { return format_log_line(time, texts...); };
    EXPECT_EQ(line(LogLevel::Info, "", "two\r\nlines\tand more"),
              "2027-01-02T03:04:05.006 [INFO ] -: two  lines and more");
    EXPECT_EQ(line(LogLevel::Warn, "session", "no luck", "gone\naway"),
              "2027-01-02T03:04:05.006 [WARN ] session: no luck | error=gone away");
    EXPECT_EQ(line(LogLevel::Error, "zone", "uncaught", "", "\n \t\n  main.cpp:7\nmore"),
              "2027-01-02T03:04:05.006 [ERROR] zone: uncaught | at=  main.cpp:7");
    EXPECT_EQ(line(LogLevel::Error, "zone", "uncaught", "", "\n \n"),
              "2027-01-02T03:04:05.006 [ERROR] zone: uncaught");
}

TEST(AppLogger, RotatesFilesAndKeepsFive) {
    const TemporaryFolder folder;
    ScopedEnvironment environment;
    environment.set("QUILLOMAR_LOG_DIR", " " + (folder / "new" / "logs").string() + " ");
    init_app_logger("4.1.36");
    const auto file = folder / "new" / "logs" / "quillomar.log";
    EXPECT_TRUE(content(file).ends_with(
        "app: app start · platform=macos · version=4.1.36 · logDir=" + file.parent_path().string() + "\n"));

    constexpr std::uintmax_t kFullSize = 2'097'152;
    std::filesystem::resize_file(file, kFullSize - 1);
    log_info("app", "still fits");
    EXPECT_EQ(existing_log_files(), std::vector{file});

    for (int i = 1; i <= 6; ++i) {
        std::filesystem::resize_file(file, kFullSize);
        log_warn("app", std::to_string(i));
    }
    const auto files = existing_log_files();
    ASSERT_EQ(files.size(), 5U);
    EXPECT_EQ(files[4].filename(), "quillomar.4.log");
    for (std::size_t age = 0; age < files.size(); ++age) {
        const std::string text = content(files[age]);
        EXPECT_TRUE(text.substr(0, text.find('\n')).ends_with("app: " + std::to_string(6 - age))) << age;
    }
}

TEST(AppLogger, ContinuesIfTheFolderCantBeCreated) {
    const TemporaryFolder folder;
    std::ofstream(folder / "file") << "no folder";
    ScopedEnvironment environment;
    environment.set("QUILLOMAR_LOG_DIR", (folder / "file" / "logs").string());
    init_app_logger("4.1.36");
    log_error("app", "this entry is dropped");
    EXPECT_TRUE(existing_log_files().empty());
}

TEST(AppLogger, UsesTheLogFolderInTheHomeFolderByDefault) {
    ScopedEnvironment environment;
    environment.set("QUILLOMAR_LOG_DIR", "  ");
    for (const auto& [home, folder] : {std::pair{"/home/ada/", "/home/ada/Library/Logs/Quillomar"},
                                       std::pair{" ", "./Library/Logs/Quillomar"}}) {
        environment.set("HOME", home);
        EXPECT_EQ(log_directory(), folder);
    }
}

}  // namespace
}  // namespace quillomar::app::testing

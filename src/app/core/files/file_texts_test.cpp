#include "app/core/files/file_texts.h"

#include <gtest/gtest.h>

#include "base/testing/environment.h"

namespace quillomar::app::testing {
namespace {

TEST(FileTextsTest, SizesHaveThreeFiguresOrSo) {
    const std::pair<std::int64_t, const char*> cases[] = {
        {-1, "0 B"},
        {0, "0 B"},
        {1023, "1023 B"},
        {1024, "1.0 KB"},
        {1536, "1.5 KB"},
        {102400, "100 KB"},
        {1LL << 20, "1.0 MB"},
        {5LL << 30, "5.0 GB"},
        {3000LL << 40, "3000 TB"},
    };
    for (const auto& [bytes, text] : cases) EXPECT_EQ(format_file_size(bytes), text);
}

TEST(FileTextsTest, TimesAreThoseOfThisComputersClock) {
    quillomar::testing::ScopedEnvironment environment;
    environment.set("TZ", "UTC-8");
    EXPECT_EQ(format_file_time(0), "-");
    EXPECT_EQ(format_file_time(1'800'000'000), "2027-01-15 16:00");
}

TEST(FileTextsTest, ErrorsWithoutATextOfTheirOwnTellWhatTheLibrarySays) {
    const auto text = [](const char* code, const char* message) {
        return file_error_text(bridge::ConnectErrorInfo{.code = code, .message = message}).now();
    };
    EXPECT_EQ(text("path_denied", "protocol: path_denied"), "The host does not share this path");
    EXPECT_EQ(text("io", "disk full"), "Could not write the file on this computer: disk full");
    EXPECT_EQ(text("protocol", "it broke"), "it broke");
    EXPECT_EQ(text("protocol", ""), "Could not do this with the file");
    EXPECT_EQ(file_error_text(std::nullopt).now(), "Action failed");
}

}  // namespace
}  // namespace quillomar::app::testing

#include "app/core/files/file_texts.h"

#include <gtest/gtest.h>

#include "base/testing/environment.h"

namespace quillomar::app::testing {
namespace {

TEST(FileTextsTest, FormatsFileSizes) {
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

TEST(FileTextsTest, FormatsTimesInTheLocalTimeZone) {
    quillomar::testing::ScopedEnvironment environment;
    environment.set("TZ", "UTC-8");
    EXPECT_EQ(format_file_time(0), "-");
    EXPECT_EQ(format_file_time(1'800'000'000), "2027-01-15 16:00");
}

TEST(FileTextsTest, ErrorsAreReportedInTheUsersLanguage) {
    struct Case {
        const char* code;
        const char* message;
        const char* english;
        const char* simplified;
        const char* traditional;
    };
    const Case cases[] = {
        {"path_denied", "protocol: path_denied", "The host does not share this path",
         "远端路径不在允许范围内", "遠端路徑不在允許範圍內"},
        {"io", "/media/stick/a: No space left on device (os error 28)",
         "Not enough free space on this computer", "本地磁盘空间不足", "本機磁碟空間不足"},
        {"io", "Permission denied (os error 13)", "No permission to write to this folder",
         "本地文件写入失败: 没有写入权限", "沒有寫入此資料夾的權限"},
        {"io", "disk full", "Could not write the file on this computer: disk full",
         "本地文件写入失败: disk full", "無法寫入本機檔案：disk full"},
        {"protocol", "pull destination already exists", "A file with this name already exists",
         "本地已有同名文件", "本機已有同名檔案"},
        {"protocol",
         "file transfer aborted by host: file transfer stalled: no acknowledged progress for 30000 ms",
         "The connection was interrupted. Download it again", "连接中断，请重新拉取", "連線中斷，請重新下載"},
        {"protocol", "file transfer aborted by host: file read ended before negotiated size",
         "The remote computer could not send the file", "远端无法发送此文件", "遠端無法傳送此檔案"},
        {"protocol", "file digest decode failed", "Could not do this with the file", "文件操作失败",
         "檔案操作失敗"},
    };
    for (const Case& one : cases) {
        const LocalizedText text =
            file_error_text(bridge::ConnectErrorInfo{.code = one.code, .message = one.message});
        const std::pair<Language, const char*> expected[] = {{Language::English, one.english},
                                                             {Language::SimplifiedChinese, one.simplified},
                                                             {Language::TraditionalChinese, one.traditional}};
        for (const auto& [language, in_language] : expected) {
            set_language(language);
            EXPECT_EQ(text.to_string(), in_language);
        }
    }
    set_language(Language::English);
    EXPECT_EQ(file_error_text(std::nullopt).to_string(), "Action failed");
}

}  // namespace
}  // namespace quillomar::app::testing

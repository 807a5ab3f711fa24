/*
 * Gives one list of texts to both readers and compares what they can't read.
 */
#include "reader.h"

#include <gmock/gmock.h>

namespace quillomar::e2e {
namespace {

using ::testing::ElementsAre;

TEST(ReaderTest, FindsTextsInOtherLanguages) {
    const std::vector<std::string> texts{"Refresh",    "Sign in now",  "刷新",
                                         "重新整理",   "POP-HK · 3",   "檔案 a.txt",
                                         "无法开启 1", "Ada Lovelace", "b70dee7c fe63fe75"};
    EXPECT_THAT(unreadable(texts, Reader::English),
                ElementsAre("刷新", "重新整理", "檔案 a.txt", "无法开启 1"));
    // The hexadecimal digits pass, because the pattern needs two whole words of letters with a
    // space between them.
    EXPECT_THAT(unreadable(texts, Reader::TraditionalChinese), ElementsAre("Sign in now", "无法开启 1"));
}

}  // namespace
}  // namespace quillomar::e2e

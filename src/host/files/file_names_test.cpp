#include "host/files/file_names.h"

#include <gtest/gtest.h>

namespace quillomar::host {
namespace {

using namespace std::string_literals;

TEST(FileNames, OnlyPlainNamesAreAcceptedInASharedFolder) {
    const std::pair<std::string, std::string> cases[] = {
        {"a/./b", R"(Ok(["a", "b"]))"},
        {"./a//b/", R"(Ok(["a", "b"]))"},
        {"", "Ok([])"},
        {".profile", R"(Ok([".profile"]))"},  // not another file, "profile"
        {"notes. ", R"(Ok(["notes. "]))"},
        {"Ελλάδα/世界.txt", R"(Ok(["Ελλάδα", "世界.txt"]))"},
        {"../x", "Err(UnsafePathComponent)"},
        {"a/../b", "Err(UnsafePathComponent)"},
        {"/etc/passwd", "Err(UnsafePathComponent)"},
        {"a\0b"s, "Err(UnsafePathComponent)"},
        {"a\\b", "Err(UnsafeFileName)"},
        {"c:", "Err(UnsafeFileName)"},
        {"line\nbreak", "Err(UnsafeFileName)"},
        {"exe.\u202Egpj", "Err(UnsafeFileName)"},  // reads as "exe.jpg"
        {"con.txt", "Err(UnsafeFileName)"},
        {"Lpt9.log", "Err(UnsafeFileName)"},
        {"COM0", R"(Ok(["COM0"]))"},
        {"CONSOLE", R"(Ok(["CONSOLE"]))"},
        {"... .", "Err(EmptySanitizedName)"},
        {"\xFF", "Err(EmptySanitizedName)"},
    };
    for (const auto& [path, names] : cases)
        EXPECT_EQ(base::debug(sanitize_relative_path(path)), names) << path;
}

TEST(FileNames, NamesOfNewFilesAreSanitized) {
    EXPECT_EQ(sanitize_file_name(" re/port\u202E.pdf. "), "report.pdf");
    EXPECT_EQ(base::debug(sanitize_file_name("aux").error()), "UnsafeFileName");
}

}  // namespace
}  // namespace quillomar::host

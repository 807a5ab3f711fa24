/*
 * Creates a uniquely named folder below the system's temporary directory and deletes the whole
 * tree at the end of the scope.
 */
#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>

namespace quillomar::testing {

/// A new folder for one test. Removed with its contents when it is destroyed.
class TemporaryFolder {
 public:
    TemporaryFolder() {
        std::string name = (std::filesystem::temp_directory_path() / "quillomar-test-XXXXXX").string();
        // mkdtemp() replaces the X characters in `name` itself, so path_ can be set only
        // afterwards.
        EXPECT_NE(::mkdtemp(name.data()), nullptr);
        path_ = name;
    }
    TemporaryFolder(const TemporaryFolder&) = delete;
    TemporaryFolder& operator=(const TemporaryFolder&) = delete;
    ~TemporaryFolder() {
        std::error_code ignored;
        std::filesystem::remove_all(path_, ignored);
    }

    const std::filesystem::path& path() const { return path_; }
    std::filesystem::path operator/(const std::filesystem::path& name) const { return path_ / name; }

 private:
    std::filesystem::path path_;
};

}  // namespace quillomar::testing

#include "base/executable_path.h"

namespace quillomar::base {

std::filesystem::path executable_path() {
    constexpr std::string_view kReplaced = " (deleted)";  // the kernel appends this to the path in that case
    std::error_code error;
    std::string path = std::filesystem::read_symlink("/proc/self/exe", error).string();
    if (path.ends_with(kReplaced)) path.resize(path.size() - kReplaced.size());
    return path;
}

}  // namespace quillomar::base

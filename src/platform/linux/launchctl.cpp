#include "platform/launchctl.h"

#include <unistd.h>

#include <filesystem>
#include <sstream>

#include "base/environment.h"

namespace quillomar::platform {

std::string launchctl_program() {
    std::string name = "launchctl";
    std::istringstream path(base::environment("PATH").value_or(""));
    for (std::string folder; std::getline(path, folder, ':');) {
        if (::access((std::filesystem::path(folder) / name).c_str(), X_OK) == 0) return name;
    }
    std::error_code error;
    const auto here = std::filesystem::read_symlink("/proc/self/exe", error).parent_path();
    for (const auto& folder : {here, here / "../Resources/QuillomarHost.app/Contents/MacOS"}) {
        if (::access((folder / name).c_str(), X_OK) == 0) return (folder / name).string();
    }
    return name;
}

}  // namespace quillomar::platform

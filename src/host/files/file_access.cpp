#include "host/files/file_access.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdlib>

#include "base/environment.h"
#include "base/hex.h"
#include "base/result.h"
#include "base/strings.h"

namespace quillomar::host {
namespace {

bool lists(const char* variable, const std::string& key) {
    const std::string list = base::environment(variable).value_or("");
    return std::ranges::any_of(base::split_list(list), [&](std::string_view listed) {
        return base::equals_any_ignoring_case(listed, {key});
    });
}

bool is_enabled(const char* variable) {
    constexpr std::string_view kYes[] = {"1", "true", "TRUE", "yes", "YES"};
    return std::ranges::find(kYes, base::environment(variable).value_or("")) != std::end(kYes);
}

bool is_token(std::string_view text) {
    return !text.empty() && std::ranges::all_of(text, [](char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-' ||
               c == '.' || c == '_';
    });
}

Outcome<FileDispatchError> check_root(const std::string& token, const std::string& path) {
    if (!is_token(token)) return fail(file_dispatch_error::InvalidRootToken{token});
    if (path.empty()) return fail(file_dispatch_error::EmptyRootPath{});
    return {};
}

}  // namespace

std::expected<FileAccess, std::string> FileAccess::from_environment(const AdmissionIdentity& controller) {
    constexpr const char* kRoot = "QUILLOMAR_FILE_ROOT";
    FileAccess access;
    if (controller.kind != AdmissionIdentity::Kind::ControllerKey)
        return access;  // controllers with a password have no key that could be listed
    if (!std::getenv(kRoot)) return access;
    const std::string key = base::to_hex(controller.key);
    if (!lists("QUILLOMAR_FILE_CONTROLLERS", key)) {
        // This is the only place where users can find the key that they have to list.
        fmt::print(stderr,
                   "    [file] not shared with controller {}: QUILLOMAR_FILE_CONTROLLERS doesn't list it\n",
                   key);
        return access;
    }
    access.write_allowed = lists("QUILLOMAR_FILE_WRITE_CONTROLLERS", key);
    access.inbound_accept = is_enabled("QUILLOMAR_FILE_INBOUND_ACCEPT");

    const auto setting = base::environment(kRoot);
    if (!setting) return fail(std::string(kRoot) + " must be UTF-8 token=/path");
    const std::size_t equals = setting->find('=');
    if (equals == std::string::npos) return fail(std::string(kRoot) + " must use token=/absolute/path");
    access.token = setting->substr(0, equals);
    const std::string path = setting->substr(equals + 1);
    if (const auto valid = check_root(access.token, path); !valid)
        return fail("open file root: " + base::debug(valid.error()));
    auto root = RootedDir::open(path, is_enabled("QUILLOMAR_FILE_ROOT_WRITABLE"));
    if (!root) {
        // The folder may be on a disk that isn't connected. Users must still be able to control the computer.
        fmt::print(stderr, "    [file] not shared in this session: can't open {}: {}\n", path,
                   base::debug(root.error()));
        return FileAccess();
    }
    access.root = std::make_shared<const RootedDir>(*std::move(root));
    return access;
}

}  // namespace quillomar::host

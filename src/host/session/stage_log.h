#pragma once

#include <fmt/format.h>

#include <cstdio>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace quillomar::host {

/// One line for each stage of a session's beginning.
inline void log_stage(unsigned number, std::string_view text) {
    fmt::print("[{:02x}] {}\n", number, text);
    std::fflush(stdout);
}

/// What there is to say of a session before its controller is admitted. It is said only then: strangers could
/// fill the log with it.
class HeldLog {
 public:
    template <typename... Args>
    void print(std::FILE* stream, fmt::format_string<Args...> form, Args&&... args) {
        texts_.emplace_back(stream, fmt::format(form, std::forward<Args>(args)...));
    }
    void stage(unsigned number, std::string_view text) { print(stdout, "[{:02x}] {}\n", number, text); }

    void release() {
        for (const auto& [stream, text] : std::exchange(texts_, {})) fmt::print(stream, "{}", text);
        std::fflush(stdout);
    }

 private:
    std::vector<std::pair<std::FILE*, std::string>> texts_;
};

}  // namespace quillomar::host

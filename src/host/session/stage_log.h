#pragma once

#include <fmt/format.h>

#include <cstdio>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace quillomar::host {

/// Logs a stage of a session's start.
inline void log_stage(unsigned number, std::string_view text) {
    fmt::print("[{:02x}] {}\n", number, text);
    std::fflush(stdout);
}

/// Collects log lines about a new session, and prints them only when its controller is admitted. Otherwise
/// unknown peers could fill the log.
class DeferredLog {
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

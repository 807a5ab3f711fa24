/*
 * Sets or removes variables of the whole process, so other threads see the changes too, and puts
 * the earlier values back at the end of the scope.
 */
#pragma once

#include <cstdlib>
#include <map>
#include <optional>
#include <string>

namespace quillomar::testing {

/// Changes environment variables, and restores them when it is destroyed.
class ScopedEnvironment {
 public:
    ScopedEnvironment() = default;
    ScopedEnvironment(const ScopedEnvironment&) = delete;
    ScopedEnvironment& operator=(const ScopedEnvironment&) = delete;
    ~ScopedEnvironment() {
        for (const auto& [name, value] : before_) put(name, value);
    }

    void set(const std::string& name, const std::optional<std::string>& value) {
        const char* old = std::getenv(name.c_str());
        // Keeps only the value before the first change. If X was unset and is set to "1" and then
        // "2", the entry stays std::nullopt and the destructor unsets X.
        before_.try_emplace(name, old ? std::optional<std::string>(old) : std::nullopt);
        put(name, value);
    }
    void unset(const std::string& name) { set(name, std::nullopt); }

 private:
    static void put(const std::string& name, const std::optional<std::string>& value) {
        value ? ::setenv(name.c_str(), value->c_str(), 1) : ::unsetenv(name.c_str());
    }

    std::map<std::string, std::optional<std::string>> before_;
};

}  // namespace quillomar::testing

#pragma once

#include <unordered_map>

#include "base/rate_limited_log.h"

namespace quillomar::pop {

/// Log for messages that peers can cause. Limits each kind of message separately, so that a flood of one kind
/// doesn't hide the others. Thread-safe.
class RequestLog {
 public:
    explicit RequestLog(std::uint32_t lines_per_second) : lines_per_second_(lines_per_second) {}

    template <typename... Args>
    void line(fmt::format_string<Args...> form, Args&&... args) {
        if (allows_line(fmt::string_view(form).data())) fmt::print(stderr, form, std::forward<Args>(args)...);
    }
    /// Returns true if a line of this kind may be printed, and counts it. For callers that want to prepare
    /// the line only if necessary; they print it with fmt::print(). `kind` must be a literal.
    bool allows_line(const char* kind);
    /// Forgets all earlier lines. For tests, which share the logs below.
    void reset() { kinds_.set({}); }

 private:
    using Kinds = std::unordered_map<const void*, base::RateLimitedLog>;

    const std::uint32_t lines_per_second_;
    base::Guarded<Kinds> kinds_;
};

/// Log for accepted requests. Only peers that have proved their address can cause these lines.
extern RequestLog granted_log;
/// Log for all other requests. Any sender can cause these lines.
extern RequestLog refused_log;

}  // namespace quillomar::pop

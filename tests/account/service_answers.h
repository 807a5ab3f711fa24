#pragma once

#include <nlohmann/json.hpp>
#include <optional>

#include "base/hex.h"
#include "base/rfc3339.h"
#include "base/testing/http_server.h"
#include "crypto/suite.h"

namespace quillomar::testing {

inline HttpServer::Answer success(const nlohmann::ordered_json& body, int status = 200) {
    return {.status = status, .body = body.dump()};
}
inline HttpServer::Answer refusal(int status, std::string_view code) {
    return success({{"error", code}}, status);
}

/// Nobody guesses it.
inline std::string random_text() {
    std::array<std::uint8_t, 16> random;
    crypto::fill_random(random);
    return base::to_hex(random);
}

inline base::UtcTime now() {
    return std::chrono::time_point_cast<base::UtcTime::duration>(std::chrono::system_clock::now());
}

inline std::string_view path_of(const HttpServer::Request& request) {
    return std::string_view(request.target).substr(0, request.target.find('?'));
}

/// The one segment of a path that stands where the pattern has a "*"; empty when it has none, nothing when
/// they differ.
inline std::optional<std::string> match(std::string_view pattern, std::string_view path) {
    const std::size_t star = pattern.find('*');
    if (star == std::string_view::npos)
        return pattern == path ? std::optional<std::string>("") : std::nullopt;
    const std::string_view before = pattern.substr(0, star), after = pattern.substr(star + 1);
    if (path.size() <= before.size() + after.size() || !path.starts_with(before) || !path.ends_with(after))
        return std::nullopt;
    const std::string_view id = path.substr(star, path.size() - before.size() - after.size());
    return id.find('/') == std::string_view::npos ? std::optional(std::string(id)) : std::nullopt;
}

}  // namespace quillomar::testing

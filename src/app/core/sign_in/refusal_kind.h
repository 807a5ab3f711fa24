#pragma once

#include <string_view>
#include <utility>

namespace quillomar::app {

/// Returns the meaning of an error reply for a step of the sign-in, from the error code if it is known, or
/// else from the HTTP status.
template <typename Kind, std::size_t kCount>
Kind refusal_kind(const std::pair<std::string_view, Kind> (&known)[kCount], std::string_view code,
                  int status) {
    for (const auto& [known_code, kind] : known)
        if (known_code == code) return kind;
    switch (status) {
        case 401: return Kind::TokenExpired;
        case 423: return Kind::AccountLocked;
        case 426: return Kind::ClientVersionUnsupported;
        case 429: return Kind::RateLimited;
        default: return status < 500 ? Kind::Rejected : Kind::InvalidServerResponse;
    }
}

}  // namespace quillomar::app

#pragma once

#include <expected>
#include <optional>
#include <string>
#include <vector>

#include "base/http.h"
#include "crypto/suite.h"

namespace quillomar::pop {

/// Where the trust reader is, and how the two prove to each other who they are.
struct TrustReaderSettings {
    std::string url;  ///< without a slash at its end
    base::HttpClient::Settings tls;
    Duration timeout = 4s;                               ///< of one request
    std::vector<crypto::Ed25519PublicKey> outcome_keys;  ///< whose word on a host counts
};

/// From the environment and the files that it names. Nothing when the relay has no trust reader, which is an
/// error where it is `required`.
std::expected<std::optional<TrustReaderSettings>, std::string> read_trust_reader_settings(bool required);

}  // namespace quillomar::pop

#pragma once

#include <expected>
#include <optional>
#include <string>
#include <vector>

#include "base/http.h"
#include "crypto/suite.h"

namespace quillomar::pop {

/// The address of the trust reader, and the certificates with which relay and trust reader authenticate each
/// other.
struct TrustReaderSettings {
    std::string url;  ///< without a trailing slash
    base::HttpClient::Settings tls;
    Duration timeout = 4s;                               ///< per request
    std::vector<crypto::Ed25519PublicKey> outcome_keys;  ///< keys that may sign decisions about hosts
};

/// Reads the settings from the environment and from the files that it names. Returns std::nullopt if no trust
/// reader is configured, or an error if it is `required`.
std::expected<std::optional<TrustReaderSettings>, std::string> read_trust_reader_settings(bool required);

}  // namespace quillomar::pop

#pragma once

#include <variant>

#include "base/http.h"
#include "base/json_record.h"
#include "crypto/suite.h"
#include "pop/admission/trust_reader_settings.h"

namespace quillomar::pop {

struct RawScope {
    std::string canonical_scope_bytes;  ///< hexadecimal
    JSON_RECORD(RawScope, canonical_scope_bytes)
};
struct RawActiveKey {
    std::string key_id;
    std::string pubkey_digest;  ///< hexadecimal digest of the key in its canonical form
    JSON_RECORD(RawActiveKey, key_id, pubkey_digest)
};
struct RawMinFloors {
    std::uint64_t snapshot_epoch = 0;
    JSON_RECORD(RawMinFloors, snapshot_epoch)
};
/// The trust reader's information about a host's account, before any checks.
struct RawTrustStatus {
    std::string account_id;
    RawScope scope;
    RawActiveKey active_account_key;
    std::uint64_t controller_state_epoch = 0;
    RawMinFloors min_floors;
    JSON_RECORD(RawTrustStatus, account_id, scope, active_account_key, controller_state_epoch, min_floors)
};

/// The reason why the trust reader gave no valid answer.
struct TrustReaderError {
    enum class Kind { Config, Dns, Connect, Tls, Timeout, Http, Body, Json };
    Kind kind;
    std::uint16_t status = 0;  ///< HTTP status, for Kind::Http

    std::string_view name() const;  ///< for example "timeout"
    std::string text() const;       ///< for example "http status 503"
};

/// Client of the service that knows to which accounts hosts belong. Thread-safe.
class TrustReader {
 public:
    explicit TrustReader(const TrustReaderSettings& settings);

    std::expected<RawTrustStatus, TrustReaderError> trust_status(const crypto::Ed25519PublicKey& host_key,
                                                                 const std::stop_token& stop = {});
    /// Returns the answer regardless of its HTTP status.
    std::expected<base::HttpReply, TrustReaderError> post_cbor(std::string_view path, ByteView body,
                                                               const std::stop_token& stop = {});

 private:
    std::expected<base::HttpReply, TrustReaderError> send(base::HttpRequest request,
                                                          const std::stop_token& stop);

    const std::string url_;
    const Duration timeout_;
    base::HttpClient http_;
};

}  // namespace quillomar::pop

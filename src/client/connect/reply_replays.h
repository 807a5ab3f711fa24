#pragma once

#include <map>
#include <string>
#include <tuple>

#include "base/guarded.h"
#include "base/result.h"
#include "crypto/suite.h"

namespace quillomar::client {

/// Remembers the latest rendezvous reply about each host, so that an attacker can't replay an older one. Each
/// relay has its own clock, so only replies of the same relay are compared. Thread-safe.
class RendezvousReplyReplays {
 public:
    static constexpr std::size_t kMaxReplies = 50'000;

    static RendezvousReplyReplays& instance();

    /// Fails if the reply isn't newer than the relay's previous one, or if too many hosts are remembered.
    Outcome<std::string> record(const crypto::Ed25519PublicKey& relay, const std::string& host_id,
                                std::uint64_t connection_id, std::uint64_t timestamp_us);

 private:
    using Newest = std::map<std::tuple<crypto::Ed25519PublicKey, std::string, std::uint64_t>, std::uint64_t>;
    base::Guarded<Newest> newest_;
};

}  // namespace quillomar::client

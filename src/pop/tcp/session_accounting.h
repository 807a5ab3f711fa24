#pragma once

#include "pop/tcp/bridge_context.h"

namespace quillomar::pop {

/// Counts the data of a session, and reports its start and its end.
class SessionAccounting {
 public:
    SessionAccounting(const BridgeContext& context, std::uint64_t connection_id,
                      const std::optional<crypto::Ed25519PublicKey>& controller, const base::TcpStream& host,
                      const base::TcpStream& client);
    ~SessionAccounting();
    SessionAccounting(const SessionAccounting&) = delete;
    SessionAccounting& operator=(const SessionAccounting&) = delete;

    void passed(Side from, std::size_t bytes) {
        (from == Side::Host ? host_to_client_ : client_to_host_) += bytes;
    }

 private:
    const BridgeContext& context_;
    std::optional<ReportedSession> session_;
    std::uint64_t host_to_client_ = 0;
    std::uint64_t client_to_host_ = 0;
};

}  // namespace quillomar::pop

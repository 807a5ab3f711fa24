#include "pop/tcp/session_accounting.h"

#include "base/clock.h"
#include "base/hex.h"
#include "crypto/identifiers.h"

namespace quillomar::pop {

SessionAccounting::SessionAccounting(const BridgeContext& context, std::uint64_t connection_id,
                                     const std::optional<crypto::Ed25519PublicKey>& controller,
                                     const base::TcpStream& host, const base::TcpStream& client)
    : context_(context) {
    ++context_.counters.active_pairs;
    if (!context_.reporter.enabled()) return;
    const auto binding = context_.bindings.find(connection_id);
    const auto host_addr = host.peer_address(), client_addr = client.peer_address();
    if (!binding || !host_addr || !client_addr) return;

    ReportedSession& session = session_.emplace();
    session.key = new_session_key();
    session.transport = "tcp";
    session.connection_id = connection_id;
    session.host_id = crypto::derive_device_id_hex(binding->host_key);
    if (controller) session.controller_pubkey_hex = base::to_hex(*controller);
    session.authorized_set_sha16 = authorized_set_sha16(*binding->regime);
    session.opened_at_ms = base::unix_time_ms();
    session.client_addr = *client_addr;
    session.host_addr = *host_addr;
    context_.reporter.send(SessionOpened{session});
}

SessionAccounting::~SessionAccounting() {
    --context_.counters.active_pairs;
    if (!session_) return;
    context_.reporter.send(SessionClosed{*std::move(session_), base::unix_time_ms(), host_to_client_,
                                         client_to_host_, "peer_left"});
}

}  // namespace quillomar::pop

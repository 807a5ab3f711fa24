#pragma once

#include "pop/server/registered_hosts.h"
#include "pop/server/source_key_limiter.h"
#include "protocol/relay/rendezvous_reply.h"
#include "protocol/relay/rendezvous_request.h"

namespace quillomar::pop {

/// Sends controllers the addresses of a host, and notifies the host of them.
///
/// The first answer contains a cookie. By repeating its request with the cookie, a controller proves that it
/// receives data at its address. Only then does the host receive an instruction to open its NAT, and the
/// controller may connect over TCP.
class Rendezvous {
 public:
    Rendezvous(const ControlContext& context, RegisteredHosts& hosts) : context_(context), hosts_(hosts) {}

    void handle(const protocol::RendezvousRequest& request, const base::SocketAddress& source, Instant now);

 private:
    struct Lookup;

    std::string reply(Lookup lookup);
    std::string offer_local(const Lookup& lookup, const base::SocketAddress& host_address);
    std::string offer_federated(const Lookup& lookup, const protocol::PeerRecord& record);
    /// With rv=2, a reply is bound to the request and to the exact host id in it.
    bool bound_to(const Lookup& lookup, std::string_view registered_host_id) const;
    void punch(const Lookup& lookup, const base::SocketAddress& host_address) const;

    const ControlContext& context_;
    RegisteredHosts& hosts_;
    SourceKeyLimiter punches_{10, 5};
};

}  // namespace quillomar::pop

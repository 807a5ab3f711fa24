#pragma once

#include "pop/serve/registered_hosts.h"
#include "pop/serve/source_key_limiter.h"
#include "protocol/relay/rendezvous_reply.h"
#include "protocol/relay/rendezvous_request.h"

namespace quillomar::pop {

/// Tells controllers how to reach a host, and hosts that a controller is on its way.
///
/// A first answer carries a cookie. A controller that repeats its request with it has shown that it receives
/// at its address: only then is the host told to open its NAT towards it, and may it come over TCP.
class Rendezvous {
 public:
    Rendezvous(const ControlContext& context, RegisteredHosts& hosts) : context_(context), hosts_(hosts) {}

    void handle(const protocol::RendezvousRequest& request, const base::SocketAddress& source, Instant now);

 private:
    struct Question;

    std::string reply(const Question& question);
    std::string offer_local(const Question& question, const base::SocketAddress& host_address);
    std::string offer_federated(const Question& question, const protocol::PeerRecord& record);
    /// Under rv=2 a reply is bound to the request, and to the very host that it names.
    bool bound_to(const Question& question, std::string_view registered_host_id) const;
    void punch(const Question& question, const base::SocketAddress& host_address) const;

    const ControlContext& context_;
    RegisteredHosts& hosts_;
    SourceKeyLimiter punches_{10, 5};
};

}  // namespace quillomar::pop

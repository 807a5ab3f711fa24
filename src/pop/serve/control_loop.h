#pragma once

#include "base/thread.h"
#include "pop/serve/address_proofs.h"
#include "pop/serve/control_inbox.h"
#include "pop/serve/federated_frames.h"
#include "pop/serve/keepalives.h"
#include "pop/serve/registrations.h"
#include "pop/serve/rendezvous.h"
#include "pop/serve/session_reports.h"

namespace quillomar::pop {

/// Deals with everything that isn't a frame of a running session, and decides whose frames the receive loop
/// carries. It owns all that the relay knows of its hosts; nothing of it needs a lock.
class ControlLoop {
 public:
    ControlLoop(const ControlContext& context, const TcpCounters& tcp_counters,
                const TrafficCounters& traffic, Instant now);

    /// Takes datagrams until the stop.
    void run(ControlInbox& inbox, const std::stop_token& stop);

    void handle(const ControlDatagram& datagram, Instant now);
    /// What the clock asks for, about once a second.
    void housekeeping(Instant now);
    RegisteredHosts& hosts() { return hosts_; }

 private:
    bool handle_question(const ControlDatagram& datagram, Instant now);
    void handle_federated_request(const ControlDatagram& datagram, Instant now);
    void handle_frame(const ControlDatagram& datagram, Instant now);

    const ControlContext context_;
    RegisteredHosts hosts_;
    AddressProofs address_proofs_;
    Registrations registrations_;
    Keepalives keepalives_;
    Rendezvous rendezvous_;
    FederatedFrames federated_frames_;
    SessionReports reports_;
    SourceKeyLimiter questions_{20, 40};
    SourceKeyLimiter stun_{20, 40};
};

}  // namespace quillomar::pop

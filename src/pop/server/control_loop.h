#pragma once

#include "base/thread.h"
#include "pop/server/address_proofs.h"
#include "pop/server/control_inbox.h"
#include "pop/server/federated_frames.h"
#include "pop/server/keepalives.h"
#include "pop/server/registrations.h"
#include "pop/server/rendezvous.h"
#include "pop/server/session_reports.h"

namespace quillomar::pop {

/// Processes everything except frames of running sessions, and decides whose frames the receive loop
/// forwards. Owns all data about hosts, which therefore needs no lock.
class ControlLoop {
 public:
    ControlLoop(const ControlContext& context, const TcpCounters& tcp_counters,
                const TrafficCounters& traffic, Instant now);

    /// Processes datagrams until a stop is requested.
    void run(ControlInbox& inbox, const std::stop_token& stop);

    void handle(const ControlDatagram& datagram, Instant now);
    /// Performs periodic tasks. Call it about once per second.
    void housekeeping(Instant now);
    RegisteredHosts& hosts() { return hosts_; }

 private:
    bool handle_request(const ControlDatagram& datagram, Instant now);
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
    SourceKeyLimiter requests_{20, 40};
    SourceKeyLimiter stun_{20, 40};
};

}  // namespace quillomar::pop

#pragma once

#include "base/peer_log.h"
#include "base/suspension.h"
#include "host/relays/attach_worker.h"
#include "host/relays/nearest_pop.h"
#include "host/relays/punches.h"
#include "host/relays/relay_presence.h"
#include "host/relays/round_preparation.h"
#include "host/service/host_status.h"

namespace quillomar::host {

/// Keeps this host known to its relays, so that controllers find it wherever it is. Belongs to the daemon's
/// receive loop, and never makes it wait.
class RelayLink {
 public:
    struct Setup {
        std::shared_ptr<const transport::DeviceIdentity> host;
        SessionStartContext session = {};  ///< for controllers that come by way of a relay's TCP connection
        std::vector<PopEntry> pops;
        RoundPreparation::FetchMaterial fetch_material;
        bool diagnostic_off = false;  ///< the host registers nowhere
        /// For a host that registers with the nearest relay only; `pops` holds them all then too.
        std::unique_ptr<NearestPopPlan> nearest = nullptr;
        std::optional<NearestPopOutcome> selected = {};
        std::function<Duration()> time_suspended = base::time_suspended;
        std::shared_ptr<RelayClock> clock = std::make_shared<RelayClock>();
    };
    RelayLink(Setup setup, const HostSocket& listener);

    /// True when the frame was a relay's, and is dealt with.
    bool take_frame(const ReceivedFrame& received, Instant now);
    void tick(Instant now);
    /// Ends the sessions that came by TCP, and waits for that until the deadline.
    void end_sessions(Instant deadline) { attaches_.end(deadline); }

    const std::vector<PopEntry>& pops() const { return pops_; }
    /// True once after something that the status should tell at once.
    bool take_news() { return std::exchange(news_, false); }
    std::vector<HostStatus::Pop> pop_status(Instant now) const;
    HostStatus::Registration registration_status() const;

 private:
    enum class Gate { Starting, V4, Blocked, DiagnosticOff };

    Outcome<std::string> on_punch(const ReceivedFrame& received, const PopEntry* pop);
    void follow_nearest(Instant now);
    void notice_move(Instant now);
    void notice_suspension(Instant now);
    void register_anew(RoundPreparation::Prepared prepared, Instant now);
    void send_keepalives(Instant now);
    void go_on_without_account(AdmissionBlockReason reason, Instant now);
    void block(AdmissionBlockReason reason, Instant now);
    void unblock();

    const std::vector<PopEntry> all_pops_;
    std::vector<PopEntry> pops_;  // where the host registers
    const std::unique_ptr<NearestPopPlan> nearest_;
    std::optional<NearestPopOutcome> selected_;

    HostVoice voice_;
    const std::shared_ptr<MaterialTable> materials_ = std::make_shared<MaterialTable>();
    std::shared_ptr<const HeldMaterial> material_;
    Registrations registrations_;
    RelayPresence presence_;
    Punches punches_;
    RoundPreparation preparation_;
    AttachWorkers attaches_;

    Gate gate_;
    std::optional<AdmissionBlockReason> reason_;  // of a gate that is blocked, or was a moment ago
    std::uint32_t failures_ = 0;                  // in a row, to get papers for the relays
    base::RepeatedLine log_;
    Instant next_round_;
    Instant registered_at_;
    Instant next_keepalive_;
    std::optional<base::IpAddress> own_ip_;  // as it was at the last look
    Instant next_look_;
    const std::function<Duration()> time_suspended_;
    Duration suspended_;    // as it was at the last tick
    bool refused_ = false;  // true if the account refused this host at the last tick
    bool news_ = false;
    base::PeerLog stranger_log_{"daemon"};
};

}  // namespace quillomar::host

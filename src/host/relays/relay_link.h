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

/// Keeps this host registered with its relays, so that controllers can find it on any network. Not
/// thread-safe. Use only in the daemon's receive loop, which it never blocks.
class RelayLink {
 public:
    struct Setup {
        std::shared_ptr<const transport::DeviceIdentity> host;
        SessionStartContext session = {};  ///< settings for sessions over a relay's TCP connection
        std::vector<PopEntry> pops;
        RoundPreparation::FetchMaterial fetch_material;
        bool diagnostic_off = false;  ///< true if the host must not register with any relay
        /// Set if the host registers only with the nearest relay. `pops` must contain all relays in that
        /// case, too.
        std::unique_ptr<NearestPopPlan> nearest = nullptr;
        std::optional<NearestPopOutcome> selected = {};
        std::function<Duration()> time_suspended = base::time_suspended;
        std::shared_ptr<RelayClock> clock = std::make_shared<RelayClock>();
    };
    RelayLink(Setup setup, const HostSocket& listener);

    /// Handles the frame if a relay sent it. Returns false if it didn't.
    bool take_frame(const ReceivedFrame& received, Instant now);
    void tick(Instant now);
    /// Ends the sessions over TCP. Blocks until they have ended or the deadline has passed.
    void end_sessions(Instant deadline) { attaches_.end(deadline); }

    const std::vector<PopEntry>& pops() const { return pops_; }
    /// Returns true once after each change that the status file should show immediately.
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
    std::vector<PopEntry> pops_;  // relays with which the host registers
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
    std::optional<AdmissionBlockReason> reason_;  // reason for the last time that registering was blocked
    std::uint32_t failures_ = 0;                  // consecutive failures to get documents for the relays
    base::RepeatedLine log_;
    Instant next_round_;
    Instant registered_at_;
    Instant next_keepalive_;
    std::optional<base::IpAddress> own_ip_;  // at the last check
    Instant next_look_;
    const std::function<Duration()> time_suspended_;
    Duration suspended_;    // total time suspended until the last tick
    bool refused_ = false;  // true if the account refused this host at the last tick
    bool news_ = false;
    base::PeerLog stranger_log_{"daemon"};
};

}  // namespace quillomar::host

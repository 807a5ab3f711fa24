#pragma once

#include "base/rate_limited_log.h"
#include "base/suspension.h"
#include "host/relays/attach_worker.h"
#include "host/relays/nearest_pop.h"
#include "host/relays/punches.h"
#include "host/relays/registration_preparation.h"
#include "host/relays/relay_presence.h"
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
        RegistrationPreparation::FetchMaterial fetch_material;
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
    bool handle_relay_frame(const ReceivedFrame& received, Instant now);
    void tick(Instant now);
    /// Ends the sessions over TCP. Blocks until they have ended or the deadline has passed.
    void end_sessions(Instant deadline) { attaches_.end(deadline); }

    const std::vector<PopEntry>& pops() const { return pops_; }
    /// Returns true once after each change that the status file should show immediately.
    bool take_changed() { return std::exchange(changed_, false); }
    std::vector<HostStatus::Pop> pop_status(Instant now) const;
    HostStatus::Registration registration_status() const;

 private:
    enum class RegistrationState { Starting, Active, Blocked, DiagnosticOff };

    Outcome<std::string> on_punch(const ReceivedFrame& received, const PopEntry* pop);
    void follow_nearest(Instant now);
    void detect_address_change(Instant now);
    void detect_suspend(Instant now);
    void start_registration_round(RegistrationPreparation::Prepared prepared, Instant now);
    void send_keepalives(Instant now);
    void handle_fetch_failure(AdmissionBlockReason reason, Instant now);
    void block(AdmissionBlockReason reason, Instant now);
    void unblock();

    const std::vector<PopEntry> all_pops_;
    std::vector<PopEntry> pops_;  // relays with which the host registers
    const std::unique_ptr<NearestPopPlan> nearest_;
    std::optional<NearestPopOutcome> selected_;

    RelayMessageSender sender_;
    const std::shared_ptr<AdmissionMaterialTable> materials_ = std::make_shared<AdmissionMaterialTable>();
    std::shared_ptr<const AdmissionDocuments> material_;
    Registrations registrations_;
    RelayPresence presence_;
    HolePuncher hole_puncher_;
    RegistrationPreparation preparation_;
    AttachWorkers attaches_;

    RegistrationState state_;
    std::optional<AdmissionBlockReason> reason_;  // reason for the last time that registering was blocked
    std::uint32_t failures_ = 0;                  // consecutive failures to get documents for the relays
    base::DuplicateLogFilter log_;
    Instant next_round_;
    Instant registered_at_;
    Instant next_keepalive_;
    std::optional<base::IpAddress> own_ip_;  // at the last check
    Instant next_address_check_;
    const std::function<Duration()> time_suspended_;
    Duration suspended_;    // total time suspended until the last tick
    bool refused_ = false;  // true if the account refused this host at the last tick
    bool changed_ = false;
    base::RateLimitedLog unauthenticated_log_{"daemon"};
};

}  // namespace quillomar::host

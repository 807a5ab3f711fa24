#pragma once

#include <memory>

#include "base/duplicate_log_filter.h"
#include "base/thread.h"
#include "host/admission/host_admission.h"
#include "host/service/account_service.h"
#include "host/trust/enrollment.h"
#include "host/trust/snapshot_sync.h"

namespace quillomar::host {

/// Synchronizes this host with its account: which controllers the account trusts, and whether the host still
/// belongs to it.
///
/// Changes take effect at the next ClientHello. A running session is ended if the account no longer trusts
/// its controller.
class TrustWorker {
 public:
    TrustWorker(std::shared_ptr<const AccountService> service, SnapshotAccount account,
                std::shared_ptr<HostAdmission> admission)
        : service_(std::move(service)), account_(std::move(account)), admission_(std::move(admission)) {}

    /// Queries the account service once and records the result (trust_state.h). Returns false if the service
    /// didn't answer.
    bool sync(const std::stop_token& stop = {});

    /// Calls sync() repeatedly on a separate thread: every `interval`, and sooner while the service doesn't
    /// answer or the account refuses this host.
    static std::expected<base::Thread, base::IoError> start(TrustWorker worker, Duration interval);

 private:
    using Reason = std::optional<std::string_view>;
    struct SnapshotResult {
        Reason refusal = {};
        bool verified = false;  ///< true if a valid snapshot has just been received
        bool answered = true;
    };

    SnapshotResult sync_snapshot(const std::stop_token& stop);
    Reason sync_binding(const std::stop_token& stop);
    Reason fetch_binding(BindingExpectation expected, const std::stop_token& stop);
    void publish(Reason snapshot_refusal, Reason binding_refusal);
    void end_withdrawn_session();

    std::shared_ptr<const AccountService> service_;
    SnapshotAccount account_;
    std::shared_ptr<HostAdmission> admission_;
    base::DuplicateLogFilter log_;
    std::uint64_t logged_epoch_ = 0;
};

}  // namespace quillomar::host

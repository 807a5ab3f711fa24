#pragma once

#include <cstdint>
#include <expected>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <utility>
#include <vector>

#include "base/clock.h"
#include "base/debug_form.h"
#include "crypto/suite.h"

namespace quillomar::host {

/// Identifies a controller, as far as it has authenticated itself.
struct AdmissionIdentity {
    enum class Kind : std::uint8_t {
        ControllerKey = 0,
        Password = 1,  ///< access password or one-time code
        Unknown = 2,   ///< the controller hasn't authenticated itself yet
    };

    Kind kind = Kind::Unknown;
    crypto::Ed25519PublicKey key{};  ///< key that signed the ClientAuth; zeros unless `kind` is ControllerKey

    static AdmissionIdentity controller(const crypto::Ed25519PublicKey& key) {
        return {Kind::ControllerKey, key};
    }
    static AdmissionIdentity password() { return {Kind::Password, {}}; }
    /// Returns the key of the account's device, or std::nullopt if the controller was admitted with a
    /// password.
    std::optional<crypto::Ed25519PublicKey> device() const {
        return kind == Kind::ControllerKey ? std::optional(key) : std::nullopt;
    }
    bool operator==(const AdmissionIdentity&) const = default;
};

enum class AdmissionRefusal { Busy, LocallyEnded, DiagnosticModeRefusesAll };

using AdmissionId = std::uint64_t;
class HostAdmission;

/// A worker's claim to control the host. The destructor gives it up.
class AdmissionTicket {
 public:
    AdmissionTicket(AdmissionTicket&&) noexcept = default;
    AdmissionTicket& operator=(AdmissionTicket&& other) noexcept {
        std::swap(admission_, other.admission_);
        std::swap(id_, other.id_);
        return *this;
    }
    ~AdmissionTicket();

    /// Identifies the admission in the events that the worker reports.
    AdmissionId id() const { return id_; }

 private:
    friend class HostAdmission;
    AdmissionTicket(std::shared_ptr<HostAdmission> admission, AdmissionId id)
        : admission_(std::move(admission)), id_(id) {}

    std::shared_ptr<HostAdmission> admission_;
    AdmissionId id_;
};

/// Decides which controller may control this host. Only one can do so at a time. Thread-safe.
///
///     auto ticket = HostAdmission::begin(admission, now, AdmissionIdentity::controller(key));
///     if (!admission->commit_admission(*ticket)) ...   // another controller was faster
///     while (admission->is_current(*ticket)) ...       // the session
class HostAdmission {
 public:
    struct Current {
        AdmissionId id;
        AdmissionIdentity identity;
        Instant admitted_at;
        bool committed = false;
        std::optional<Instant> last_activity_at = {};  ///< time of the last message from the controller

        /// Returns true if the controller has stopped responding and has probably crashed. A device of the
        /// account may then replace it.
        bool is_silent(Instant now) const;
    };

    /// In diagnostic mode, every controller is refused.
    explicit HostAdmission(bool diagnostic_mode = false) : diagnostic_mode_(diagnostic_mode) {}

    /// Admits the candidate, unless another controller holds the host. The replaced session isn't notified;
    /// it must check is_current(). Candidates that still have to prove a password are only admitted by
    /// commit_admission(), and don't keep other controllers out before that.
    static std::expected<AdmissionTicket, AdmissionRefusal> begin(
        const std::shared_ptr<HostAdmission>& admission, Instant now, const AdmissionIdentity& candidate);

    /// Makes the admission permanent, once the controller is fully authorized. Returns false if the admission
    /// has been ended or taken over by another controller.
    bool commit_admission(const AdmissionTicket& ticket);
    bool is_current(const AdmissionTicket& ticket) const;
    /// Records that the ticket's session has received a message from its controller.
    void record_activity(const AdmissionTicket& ticket, Instant now);

    /// Ends the current admission and refuses that controller for 10 minutes. After a session with a
    /// password, all controllers that use a password or one-time code are refused.
    std::optional<Current> refuse_ended_admission(Instant now);

    /// Ends this admission if it is the current one. The controller may connect again immediately.
    void end_admission(AdmissionId id);

    /// Returns the admission that currently keeps other controllers out. Without commit_admission(), an
    /// admission does so for 15 seconds only.
    std::optional<Current> blocking_admission(Instant now) const;
    /// Returns true if no controller has the host and none is being refused. Only then can the daemon be
    /// restarted without admitting a controller that the user has just sent away.
    bool idle(Instant now) const;
    bool diagnostic_mode() const { return diagnostic_mode_; }
    /// Returns true while the worker with this admission is running, even if the admission is no longer
    /// current.
    bool is_live(AdmissionId id) const;

 private:
    friend class AdmissionTicket;
    struct Refused {
        AdmissionIdentity identity;
        Instant until;
    };
    std::expected<AdmissionId, AdmissionRefusal> admit(Instant now, const AdmissionIdentity& candidate);
    void release(AdmissionId id);

    const bool diagnostic_mode_;
    mutable std::mutex admission_lock_;  // guards the fields below
    std::optional<Current> current_;
    std::vector<Refused> refused_;
    std::set<AdmissionId> live_;
    std::set<AdmissionId> awaiting_password_;  // the subset of `live_` that still has to prove a password
    AdmissionId last_id_ = 0;
};

}  // namespace quillomar::host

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

/// Who wants to control the host, or does.
struct AdmissionIdentity {
    enum class Kind : std::uint8_t {
        ControllerKey = 0,
        Password = 1,  ///< an access password or a one-time code
        Unknown = 2,   ///< not told yet
    };

    Kind kind = Kind::Unknown;
    crypto::Ed25519PublicKey key{};  ///< that signed the ClientAuth; zeros unless it is a ControllerKey

    static AdmissionIdentity controller(const crypto::Ed25519PublicKey& key) {
        return {Kind::ControllerKey, key};
    }
    static AdmissionIdentity password() { return {Kind::Password, {}}; }
    /// The key of a device of the account; none when a password opened the host.
    std::optional<crypto::Ed25519PublicKey> device() const {
        return kind == Kind::ControllerKey ? std::optional(key) : std::nullopt;
    }
    bool operator==(const AdmissionIdentity&) const = default;
};

enum class AdmissionRefusal { Busy, LocallyEnded, DiagnosticModeRefusesAll };
DEBUG_ENUM(AdmissionRefusal, Busy, LocallyEnded, DiagnosticModeRefusesAll)

using AdmissionId = std::uint64_t;
class HostAdmission;

/// A controller worker's claim to the host, which ends with the ticket.
class AdmissionTicket {
 public:
    AdmissionTicket(AdmissionTicket&&) noexcept = default;
    AdmissionTicket& operator=(AdmissionTicket&& other) noexcept {
        std::swap(admission_, other.admission_);
        std::swap(id_, other.id_);
        return *this;
    }
    ~AdmissionTicket();

    /// Names the admission in what the worker reports.
    AdmissionId id() const { return id_; }

 private:
    friend class HostAdmission;
    AdmissionTicket(std::shared_ptr<HostAdmission> admission, AdmissionId id)
        : admission_(std::move(admission)), id_(id) {}

    std::shared_ptr<HostAdmission> admission_;
    AdmissionId id_;
};

/// The one place that a controller can have on this host. Any thread may call it.
///
///     auto ticket = HostAdmission::begin(admission, now, AdmissionIdentity::controller(key));
///     if (!admission->commit_admission(*ticket)) ...   // another has taken the place meanwhile
///     while (admission->is_current(*ticket)) ...       // the session
class HostAdmission {
 public:
    struct Current {
        AdmissionId id;
        AdmissionIdentity identity;
        Instant admitted_at;
        bool committed = false;
        std::optional<Instant> heard_at = {};  ///< when the session last had word of its controller

        /// The controller has probably crashed: it makes room for a device of the account.
        bool is_silent(Instant now) const;
    };

    /// In diagnostic mode every controller is refused.
    explicit HostAdmission(bool diagnostic_mode = false) : diagnostic_mode_(diagnostic_mode) {}

    /// Gives the place to the candidate, unless another holds it. Whoever had it isn't told: is_current()
    /// says so. Who has yet to show a password gets it with commit_admission() only, and keeps nobody out
    /// until then.
    static std::expected<AdmissionTicket, AdmissionRefusal> begin(
        const std::shared_ptr<HostAdmission>& admission, Instant now, const AdmissionIdentity& candidate);

    /// Makes the admission last, once the controller is fully authorised. False when it was ended or taken
    /// over.
    bool commit_admission(const AdmissionTicket& ticket);
    bool is_current(const AdmissionTicket& ticket) const;
    /// The ticket's session has had word of its controller.
    void hear(const AdmissionTicket& ticket, Instant now);

    /// Takes the place from whoever has it, and refuses that controller for 10 minutes; after a password
    /// session, everyone who comes with a password or a one-time code.
    std::optional<Current> refuse_ended_admission(Instant now);

    /// Ends this admission, if it is still the current one; nobody is refused for that.
    void end_admission(AdmissionId id);

    /// The admission that keeps others out now. One that isn't committed does so for 15 seconds.
    std::optional<Current> holder(Instant now) const;
    /// Returns true if no controller has the host and none is being refused. Only then can the daemon be
    /// restarted without admitting a controller that the user has just sent away.
    bool idle(Instant now) const;
    bool diagnostic_mode() const { return diagnostic_mode_; }
    /// Whether the worker with this admission still runs, be it current or not.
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
    mutable std::mutex place_lock_;  // guards all of the below
    std::optional<Current> current_;
    std::vector<Refused> refused_;
    std::set<AdmissionId> live_;
    std::set<AdmissionId> guests_;  // of these, those that have yet to show a password
    AdmissionId last_id_ = 0;
};

}  // namespace quillomar::host

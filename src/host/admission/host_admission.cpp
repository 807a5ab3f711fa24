#include "host/admission/host_admission.h"

#include <algorithm>

#include "base/result.h"

namespace quillomar::host {
namespace {

using Kind = AdmissionIdentity::Kind;

constexpr Duration kUncommittedHold = 15s;
constexpr Duration kRefusedAfterEnd = 600s;
constexpr Duration kUnresponsiveAfter = 5s;  // a connected controller answers the host's probes all the time

bool blocks_other_controllers(const HostAdmission::Current& current, Instant now) {
    return current.committed || now - current.admitted_at < kUncommittedHold;
}

/// Returns true if the candidate may replace the current controller: if it is the same device reconnecting,
/// or if the current controller no longer responds.
bool may_take_over(const AdmissionIdentity& candidate, const HostAdmission::Current& current, Instant now) {
    return candidate.kind == Kind::ControllerKey && (candidate == current.identity || current.is_silent(now));
}

bool is_refused_with(const AdmissionIdentity& candidate, const AdmissionIdentity& refused) {
    if (candidate.kind == Kind::Password || refused.kind == Kind::Password)
        return candidate.kind == refused.kind;
    return candidate.key == refused.key;
}

}  // namespace

bool HostAdmission::Current::is_silent(Instant now) const {
    return last_activity_at && now - *last_activity_at >= kUnresponsiveAfter;
}

AdmissionTicket::~AdmissionTicket() {
    if (admission_) admission_->release(id_);
}

std::expected<AdmissionTicket, AdmissionRefusal> HostAdmission::begin(
    const std::shared_ptr<HostAdmission>& admission, Instant now, const AdmissionIdentity& candidate) {
    TRY(AdmissionId id, admission->admit(now, candidate));
    return AdmissionTicket(admission, id);
}

std::expected<AdmissionId, AdmissionRefusal> HostAdmission::admit(Instant now,
                                                                  const AdmissionIdentity& candidate) {
    if (diagnostic_mode_) return fail(AdmissionRefusal::DiagnosticModeRefusesAll);
    std::lock_guard lock(admission_lock_);
    std::erase_if(refused_, [&](const Refused& refused) { return refused.until <= now; });
    if (std::any_of(refused_.begin(), refused_.end(),
                    [&](const Refused& refused) { return is_refused_with(candidate, refused.identity); })) {
        return fail(AdmissionRefusal::LocallyEnded);
    }
    if (current_ && blocks_other_controllers(*current_, now) && !may_take_over(candidate, *current_, now)) {
        return fail(AdmissionRefusal::Busy);
    }
    live_.insert(++last_id_);
    if (candidate.kind == Kind::Password) {
        awaiting_password_.insert(last_id_);
    } else {
        current_ = Current{last_id_, candidate, now};
    }
    return last_id_;
}

bool HostAdmission::commit_admission(const AdmissionTicket& ticket) {
    std::lock_guard lock(admission_lock_);
    const bool guest = awaiting_password_.erase(ticket.id()) > 0;
    const bool occupied = current_ && current_->committed;
    if (guest && !occupied) current_ = Current{ticket.id(), AdmissionIdentity::password(), Instant()};
    if (!current_ || current_->id != ticket.id()) return false;
    current_->committed = true;
    return true;
}

bool HostAdmission::is_current(const AdmissionTicket& ticket) const {
    std::lock_guard lock(admission_lock_);
    return current_ && current_->id == ticket.id();
}

void HostAdmission::record_activity(const AdmissionTicket& ticket, Instant now) {
    std::lock_guard lock(admission_lock_);
    if (current_ && current_->id == ticket.id()) current_->last_activity_at = now;
}

std::optional<HostAdmission::Current> HostAdmission::refuse_ended_admission(Instant now) {
    std::lock_guard lock(admission_lock_);
    if (!current_) return std::nullopt;
    refused_.push_back({current_->identity, now + kRefusedAfterEnd});
    if (current_->identity.kind == Kind::Password) awaiting_password_.clear();
    return std::exchange(current_, std::nullopt);
}

void HostAdmission::end_admission(AdmissionId id) {
    std::lock_guard lock(admission_lock_);
    if (current_ && current_->id == id) current_.reset();
}

std::optional<HostAdmission::Current> HostAdmission::blocking_admission(Instant now) const {
    std::lock_guard lock(admission_lock_);
    return current_ && blocks_other_controllers(*current_, now) ? current_ : std::nullopt;
}

bool HostAdmission::idle(Instant now) const {
    std::lock_guard lock(admission_lock_);
    const bool occupied = current_ && blocks_other_controllers(*current_, now);
    return !occupied &&
           std::ranges::all_of(refused_, [&](const Refused& refused) { return refused.until <= now; });
}

bool HostAdmission::is_live(AdmissionId id) const {
    std::lock_guard lock(admission_lock_);
    return live_.count(id) > 0;
}

void HostAdmission::release(AdmissionId id) {
    end_admission(id);
    std::lock_guard lock(admission_lock_);
    live_.erase(id);
    awaiting_password_.erase(id);
}

}  // namespace quillomar::host

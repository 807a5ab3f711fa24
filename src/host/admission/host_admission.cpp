#include "host/admission/host_admission.h"

#include <algorithm>

#include "base/result.h"

namespace quillomar::host {
namespace {

using Kind = AdmissionIdentity::Kind;

constexpr Duration kUncommittedHold = 15s;
constexpr Duration kRefusedAfterEnd = 600s;
constexpr Duration kSilence = 5s;  // a connected controller answers the host's probes all the time

bool keeps_others_out(const HostAdmission::Current& current, Instant now) {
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

bool HostAdmission::Current::is_silent(Instant now) const { return heard_at && now - *heard_at >= kSilence; }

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
    std::lock_guard lock(place_lock_);
    std::erase_if(refused_, [&](const Refused& refused) { return refused.until <= now; });
    if (std::any_of(refused_.begin(), refused_.end(),
                    [&](const Refused& refused) { return is_refused_with(candidate, refused.identity); })) {
        return fail(AdmissionRefusal::LocallyEnded);
    }
    if (current_ && keeps_others_out(*current_, now) && !may_take_over(candidate, *current_, now)) {
        return fail(AdmissionRefusal::Busy);
    }
    live_.insert(++last_id_);
    if (candidate.kind == Kind::Password) {
        guests_.insert(last_id_);
    } else {
        current_ = Current{last_id_, candidate, now};
    }
    return last_id_;
}

bool HostAdmission::commit_admission(const AdmissionTicket& ticket) {
    std::lock_guard lock(place_lock_);
    const bool guest = guests_.erase(ticket.id()) > 0;
    const bool taken = current_ && current_->committed;
    if (guest && !taken) current_ = Current{ticket.id(), AdmissionIdentity::password(), Instant()};
    if (!current_ || current_->id != ticket.id()) return false;
    current_->committed = true;
    return true;
}

bool HostAdmission::is_current(const AdmissionTicket& ticket) const {
    std::lock_guard lock(place_lock_);
    return current_ && current_->id == ticket.id();
}

void HostAdmission::hear(const AdmissionTicket& ticket, Instant now) {
    std::lock_guard lock(place_lock_);
    if (current_ && current_->id == ticket.id()) current_->heard_at = now;
}

std::optional<HostAdmission::Current> HostAdmission::refuse_ended_admission(Instant now) {
    std::lock_guard lock(place_lock_);
    if (!current_) return std::nullopt;
    refused_.push_back({current_->identity, now + kRefusedAfterEnd});
    if (current_->identity.kind == Kind::Password) guests_.clear();
    return std::exchange(current_, std::nullopt);
}

void HostAdmission::end_admission(AdmissionId id) {
    std::lock_guard lock(place_lock_);
    if (current_ && current_->id == id) current_.reset();
}

std::optional<HostAdmission::Current> HostAdmission::holder(Instant now) const {
    std::lock_guard lock(place_lock_);
    return current_ && keeps_others_out(*current_, now) ? current_ : std::nullopt;
}

bool HostAdmission::idle(Instant now) const {
    std::lock_guard lock(place_lock_);
    const bool taken = current_ && keeps_others_out(*current_, now);
    return !taken &&
           std::ranges::all_of(refused_, [&](const Refused& refused) { return refused.until <= now; });
}

bool HostAdmission::is_live(AdmissionId id) const {
    std::lock_guard lock(place_lock_);
    return live_.count(id) > 0;
}

void HostAdmission::release(AdmissionId id) {
    end_admission(id);
    std::lock_guard lock(place_lock_);
    live_.erase(id);
    guests_.erase(id);
}

}  // namespace quillomar::host

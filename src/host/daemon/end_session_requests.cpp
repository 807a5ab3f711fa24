#include "host/daemon/end_session_requests.h"

#include <fmt/format.h>

#include "base/hex.h"

namespace quillomar::host {
namespace {

constexpr Duration kRecheckInterval = 1s;
constexpr Duration kEndTimeout = 2s;

std::string ended_message(const AdmissionIdentity& controller) {
    if (controller.kind != AdmissionIdentity::Kind::ControllerKey) {
        return "ended the password / one-time-code session; ALL password and one-time-code connections are "
               "refused "
               "for 10 minutes";
    }
    return fmt::format("ended the session of controller key {}; that controller is refused for 10 minutes",
                       base::to_hex(controller.key));
}

}  // namespace

EndSessionRequests::EndSessionRequests(EndSessionFolder folder, std::shared_ptr<HostAdmission> admission)
    : folder_(std::move(folder)), admission_(std::move(admission)) {
    folder_.clear_end_session_dir();
}

void EndSessionRequests::tick(Instant now) {
    if (now >= next_check_) {
        next_check_ = now + kRecheckInterval;
        for (const std::string& request : folder_.poll_end_session_requests()) end_session(request, now);
    }
    std::erase_if(claims_,
                  [&](const EndSessionClaim& claim) { return !check_end_session_claim(claim, now); });
}

void EndSessionRequests::end_session(const std::string& request, Instant now) {
    const auto ended = admission_->refuse_ended_admission(now);
    if (!ended) {
        fmt::print(stderr, "[daemon] local end-session: no session was connected\n");
        folder_.publish_end_session_ack(request, {"none", "no session was connected; nothing ended"});
        return;
    }
    const std::string message = ended_message(ended->identity);
    fmt::print(stderr, "[daemon] local end-session: {}\n", message);
    claims_.push_back({request, message, ended->id, now + kEndTimeout});
}

bool EndSessionRequests::check_end_session_claim(const EndSessionClaim& claim, Instant now) const {
    if (!admission_->is_live(claim.admission)) {
        folder_.publish_end_session_ack(claim.request, {"ended", claim.message});
        return false;
    }
    if (now < claim.deadline) return true;
    folder_.publish_end_session_ack(claim.request,
                                    {"ending", claim.message + " (session teardown not confirmed yet)"});
    return false;
}

}  // namespace quillomar::host

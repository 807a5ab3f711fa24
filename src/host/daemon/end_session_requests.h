#pragma once

#include <memory>
#include <string>
#include <vector>

#include "host/admission/host_admission.h"
#include "host/service/end_session_folder.h"

namespace quillomar::host {

/// Ends the session when a user of this computer runs the `end-session` subcommand.
class EndSessionRequests {
 public:
    EndSessionRequests(EndSessionFolder folder, std::shared_ptr<HostAdmission> admission);

    /// Checks for new requests once per second. Answers each request once its session has ended or the
    /// timeout has passed.
    void tick(Instant now);

 private:
    struct EndSessionClaim {
        std::string request;
        std::string message;
        AdmissionId admission;
        Instant deadline;
    };
    void end_session(const std::string& request, Instant now);
    /// Returns true if the claim must be checked again later.
    bool check_end_session_claim(const EndSessionClaim& claim, Instant now) const;

    const EndSessionFolder folder_;
    const std::shared_ptr<HostAdmission> admission_;
    std::vector<EndSessionClaim> claims_;
    Instant next_check_;
};

}  // namespace quillomar::host

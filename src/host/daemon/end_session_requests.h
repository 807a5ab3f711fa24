#pragma once

#include <memory>
#include <string>
#include <vector>

#include "host/admission/host_admission.h"
#include "host/service/end_session_folder.h"

namespace quillomar::host {

/// Ends the session when the person at this computer asks for it with `end-session`.
class EndSessionRequests {
 public:
    EndSessionRequests(EndSessionFolder folder, std::shared_ptr<HostAdmission> admission);

    /// Looks for requests once a second, and answers each when its session is over, or has taken too long.
    void tick(Instant now);

 private:
    struct EndSessionClaim {
        std::string request;
        std::string message;
        AdmissionId admission;
        Instant deadline;
    };
    void end_session(const std::string& request, Instant now);
    /// Whether the claim must be asked about again.
    bool check_end_session_claim(const EndSessionClaim& claim, Instant now) const;

    const EndSessionFolder folder_;
    const std::shared_ptr<HostAdmission> admission_;
    std::vector<EndSessionClaim> claims_;
    Instant next_look_;
};

}  // namespace quillomar::host

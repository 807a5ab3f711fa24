/*
 * Holds the latest configuration issue and trust status in two guarded values, shared by the whole
 * process.
 */
#include "host/trust/trust_state.h"

#include "base/guarded.h"

namespace quillomar::host {
namespace {

// A string_view doesn't own its characters, so recorded codes must outlive this value, as literals
// do.
base::Guarded<std::optional<std::string_view>> recorded_issue;
base::Guarded<TrustSyncStatus> recorded_status;

}  // namespace

void record_config_issue(std::optional<std::string_view> code) { recorded_issue.set(code); }
std::optional<std::string_view> config_issue() { return recorded_issue.get(); }

void record_trust_status(const TrustSyncStatus& status) { recorded_status.set(status); }
TrustSyncStatus trust_status() { return recorded_status.get(); }

}  // namespace quillomar::host

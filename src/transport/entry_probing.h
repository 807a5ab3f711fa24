#pragma once

#include <functional>

#include "base/name_lookup.h"
#include "transport/pop_selector.h"

namespace quillomar::transport {

/// What a round of probes has found out about a relay. With an error there is no RTT.
struct EntryProbeOutcome : PopMeasurement {
    std::optional<std::string> error;
    std::optional<Duration> resolve_time;
    DEBUG_FIELDS(EntryProbeOutcome, region, rtt, loss, error, resolve_time)
};

struct ProbeTiming {
    Duration interval = 20ms;  ///< between two samples of one relay
    Duration window = 1500ms;  ///< for everything, looking up the names included
};

using ProbeResolver = std::function<std::expected<base::SocketAddress, base::IoError>(const std::string&)>;

/// Measures all relays at once, each with several datagrams of one byte, and gives the outcomes in the same
/// order. Returns as soon as all are known, and never later than the window.
std::vector<EntryProbeOutcome> probe_entry_round(const std::vector<protocol::PopEndpoint>& entries,
                                                 const PopSelectorConfig& config,
                                                 const ProbeTiming& timing = {},
                                                 const ProbeResolver& resolve = base::look_up_ipv4);

}  // namespace quillomar::transport

#pragma once

#include <functional>

#include "base/name_lookup.h"
#include "transport/pop_selector.h"

namespace quillomar::transport {

/// The result of probing one relay. If `error` is set, there is no RTT.
struct EntryProbeOutcome : PopMeasurement {
    std::optional<std::string> error;
    std::optional<Duration> resolve_time;
    DEBUG_FIELDS(EntryProbeOutcome, region, rtt, loss, error, resolve_time)
};

struct ProbeTiming {
    Duration interval = 20ms;  ///< between two samples for the same relay
    Duration window = 1500ms;  ///< for the whole round, including the resolution of names
};

using ProbeResolver = std::function<std::expected<base::SocketAddress, base::IoError>(const std::string&)>;

/// Measures the round trip to all relays at the same time, with several datagrams of one byte each. Returns
/// the results in the order of `entries`. Blocks until all are known, but no longer than `timing.window`.
std::vector<EntryProbeOutcome> probe_entry_round(const std::vector<protocol::PopEndpoint>& entries,
                                                 const PopSelectorConfig& config,
                                                 const ProbeTiming& timing = {},
                                                 const ProbeResolver& resolve = base::look_up_ipv4);

}  // namespace quillomar::transport

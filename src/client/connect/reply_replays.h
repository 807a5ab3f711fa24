#pragma once

#include <map>
#include <string>

#include "base/guarded.h"
#include "base/result.h"

namespace quillomar::client {

/// The newest rendezvous reply for each host, so that an old one can't be played again. Any thread may call
/// it.
class RendezvousReplyReplays {
 public:
    static constexpr std::size_t kMost = 50'000;

    static RendezvousReplyReplays& of_process();

    /// Fails for a reply that isn't newer than the last one, and when there is no room for the host.
    Outcome<std::string> record(const std::string& host_id, std::uint64_t connection_id,
                                std::uint64_t timestamp_us);

 private:
    using Newest = std::map<std::pair<std::string, std::uint64_t>, std::uint64_t>;
    base::Guarded<Newest> newest_;
};

}  // namespace quillomar::client

#pragma once

#include <map>
#include <string>

#include "base/clock.h"
#include "base/guarded.h"
#include "client/link/connection_path.h"

namespace quillomar::client {

/// Remembers the hosts that were last reached through a relay's TCP port. The next connection to such a host
/// can skip all other paths, but only once and within ten minutes. Thread-safe.
class LastGoodPaths {
 public:
    static LastGoodPaths& instance();

    void record_last_good(const std::string& host_id, ConnectionPath path, Instant now);
    bool take_relay_fast_path(const std::string& host_id, Instant now);
    void forget(const std::string& host_id);

 private:
    struct LastGoodPath {
        Instant recorded;
        bool fast_path_used = false;
    };
    base::Guarded<std::map<std::string, LastGoodPath>> paths_;
};

}  // namespace quillomar::client

#pragma once

#include <map>
#include <string>

#include "base/clock.h"
#include "base/guarded.h"
#include "client/link/connection_path.h"

namespace quillomar::client {

/// The hosts that were last reached through a relay's TCP port. The next connection to such a host may go
/// there without trying anything else before: once, within ten minutes. Any thread may call it.
class LastGoodPaths {
 public:
    static LastGoodPaths& of_process();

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

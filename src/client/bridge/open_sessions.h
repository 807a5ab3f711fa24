#pragma once

#include <map>

#include "base/guarded.h"
#include "base/result.h"
#include "client/bridge/connect_records.h"
#include "client/session/session.h"

namespace quillomar::client::bridge {

/// Returns the error for an id that doesn't belong to an open session.
std::unexpected<ConnectErrorInfo> session_not_found(std::int64_t id);

/// The sessions of this process, by the ids that the user interface uses. A session stays here until it is
/// disconnected, even if its connection is lost. Callers can keep using a session after it was removed.
/// Thread-safe.
class OpenSessions {
 public:
    using Found = std::expected<std::shared_ptr<client::Session>, ConnectErrorInfo>;

    static OpenSessions& instance();

    /// Returns the id of the session. Ids start at 1 and aren't reused.
    std::int64_t insert_session(std::shared_ptr<client::Session> session);
    Found find(std::int64_t id) const;
    Found remove(std::int64_t id);
    bool empty() const;

 private:
    struct State {
        std::int64_t last_id = 0;
        std::map<std::int64_t, std::shared_ptr<client::Session>> sessions;
    };
    base::Guarded<State> state_;
};

}  // namespace quillomar::client::bridge

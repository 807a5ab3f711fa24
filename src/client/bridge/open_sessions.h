#pragma once

#include <map>

#include "base/guarded.h"
#include "base/result.h"
#include "client/bridge/connect_records.h"
#include "client/live/session.h"

namespace quillomar::client::bridge {

/// For a number that is no open session's.
std::unexpected<ConnectErrorInfo> session_not_found(std::int64_t id);

/// The sessions of this process by the numbers that the user interface has for them. A session is here until
/// it is disconnected, also when its link is lost. Whoever has got one may use it for as long as he likes.
class OpenSessions {
 public:
    using Found = std::expected<std::shared_ptr<client::Session>, ConnectErrorInfo>;

    static OpenSessions& of_process();

    /// Its number: 1, 2, 3 and so on, never the same twice.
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

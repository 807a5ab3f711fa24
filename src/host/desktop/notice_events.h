#pragma once

#include <cstdint>
#include <string>
#include <variant>

#include "base/debug_form.h"

namespace quillomar::host {

/// The notifications that the user of the controlled computer gets about sessions.
namespace notice_event {

struct Started {
    bool audio;
    /// number of distinct devices of the owner's account among the controllers
    std::uint64_t account_devices;
    bool password_channel;  ///< true if a controller connected with the access password or a one-time code
    DEBUG_FIELDS(Started, audio, account_devices, password_channel)
};
struct Ended {
    std::uint32_t connections;
    DEBUG_FIELDS(Ended, connections)
};
/// Connections that ended before they could be announced.
struct Missed {
    std::uint32_t connections;
    std::uint64_t account_devices;
    bool password_channel;
    DEBUG_FIELDS(Missed, connections, account_devices, password_channel)
};

}  // namespace notice_event

using NoticeEvent = std::variant<notice_event::Started, notice_event::Ended, notice_event::Missed>;

/// The state of a posted notification.
namespace notice_state {

struct Pending {
    DEBUG_NAME(Pending)
};
struct Shown {
    DEBUG_NAME(Shown)
};
struct Hidden {
    DEBUG_NAME(Hidden)
};
struct Failed {
    std::string text;
    DEBUG_PAYLOAD(Failed, text)
};

}  // namespace notice_state

using NoticeState =
    std::variant<notice_state::Pending, notice_state::Shown, notice_state::Hidden, notice_state::Failed>;

}  // namespace quillomar::host

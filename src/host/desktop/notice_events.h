#pragma once

#include <cstdint>
#include <string>
#include <variant>

#include "base/debug_form.h"

namespace quillomar::host {

/// What a notice tells the person at the controlled computer.
namespace notice_event {

struct Started {
    bool audio;
    std::uint64_t account_devices;  ///< distinct devices of the owner's account among the controllers
    bool password_channel;          ///< a controller came in with the access password or a one-time code
    DEBUG_FIELDS(Started, audio, account_devices, password_channel)
};
struct Ended {
    std::uint32_t connections;
    DEBUG_FIELDS(Ended, connections)
};
/// Connections that came and went before they could be announced.
struct Missed {
    std::uint32_t connections;
    std::uint64_t account_devices;
    bool password_channel;
    DEBUG_FIELDS(Missed, connections, account_devices, password_channel)
};

}  // namespace notice_event

using NoticeEvent = std::variant<notice_event::Started, notice_event::Ended, notice_event::Missed>;

/// What became of a posted notice.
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

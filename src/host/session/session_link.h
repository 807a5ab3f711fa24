#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/result.h"
#include "base/socket_address.h"
#include "host/session/host_listener.h"
#include "protocol/frame.h"
#include "transport/session_encryption.h"

namespace quillomar::host {

/// The encrypted connection of a session with its controller. Belongs to the thread of the session.
struct SessionLink {
    HostListener& listener;
    transport::Session send;
    transport::Session receive;
    base::SocketAddress peer;
    std::uint64_t connection_id;

    /// Numbers and encrypts a frame whose kind, channel, time and payload the caller has set.
    Outcome<transport::SessionError> seal(protocol::Frame& frame);

    /// Seals a frame and sends it to the controller. `what` names the message in the error, which is a text:
    /// `encrypt what: ...` or `send what: ...`.
    Outcome<std::string> send_frame(protocol::Frame& frame, std::string_view what);
};

}  // namespace quillomar::host

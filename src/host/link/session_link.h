#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "base/peer_log.h"
#include "base/result.h"
#include "base/socket_address.h"
#include "host/link/host_socket.h"
#include "protocol/frame.h"
#include "transport/channel_cipher.h"

namespace quillomar::host {

/// The encrypted connection of a session with its controller. Belongs to the thread of the session.
struct SessionLink {
    HostSocket& listener;
    transport::ChannelCipher send;
    transport::ChannelCipher receive;
    base::SocketAddress peer;
    std::uint64_t connection_id;
    base::PeerLog stranger_log{"session"};
    /// Ends the wait of the session's thread: whatever has something for it wakes it.
    std::shared_ptr<const base::Waker> waker = std::make_shared<const base::Waker>();

    /// Numbers and encrypts a frame whose kind, channel, time and payload the caller has set.
    Outcome<transport::SessionError> seal(protocol::Frame& frame);

    /// Decrypts a frame. One that doesn't open may come from anyone, or be the second copy of one that did:
    /// it is logged, as `complaint: ...`, at a limited rate.
    bool open(protocol::Frame& frame, std::string_view complaint);

    /// Seals a frame and sends it to the controller. `what` names the message in the error, which is a text:
    /// `encrypt what: ...` or `send what: ...`.
    Outcome<std::string> send_frame(protocol::Frame& frame, std::string_view what);

    /// Sends a frame that was sent already twice more, unless nothing gets lost: for the last word of a
    /// session, which nobody can ask for again.
    void repeat_last_word(const protocol::Frame& sealed);
};

}  // namespace quillomar::host

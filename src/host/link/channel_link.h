#pragma once

#include "host/link/session_link.h"

namespace quillomar::host {

/// One channel of a session's connection, on a thread of its own: what it carries neither waits for the
/// picture nor holds it up.
struct ChannelLink {
    /// From now on `link` neither seals nor opens frames of this channel.
    static ChannelLink split_off(SessionLink& link, protocol::Channel channel);

    /// Numbers and encrypts a frame whose kind, time and payload the caller has set.
    Outcome<transport::SessionError> seal(protocol::Frame& frame);

    protocol::Channel channel;
    transport::ChannelCipher send;
    transport::ChannelCipher receive;
    HostSender sender;
    base::SocketAddress peer;
    std::uint64_t connection_id;
};

}  // namespace quillomar::host

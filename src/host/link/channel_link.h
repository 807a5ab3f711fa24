#pragma once

#include "host/link/session_link.h"

namespace quillomar::host {

/// One channel of a session's connection, for use on a separate thread. The channel's data doesn't wait for
/// the video, and doesn't delay it.
struct ChannelLink {
    /// Takes over the encryption of the channel: after this call, `link` can no longer encrypt or decrypt its
    /// frames.
    static ChannelLink split_off(SessionLink& link, protocol::Channel channel);

    /// Numbers and encrypts a frame. The caller has set its type, time and payload.
    Outcome<transport::SessionError> seal(protocol::Frame& frame);

    protocol::Channel channel;
    transport::ChannelCipher send;
    transport::ChannelCipher receive;
    HostSender sender;
    base::SocketAddress peer;
    std::uint64_t connection_id;
};

}  // namespace quillomar::host

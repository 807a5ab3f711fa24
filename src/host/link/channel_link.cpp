#include "host/link/channel_link.h"

namespace quillomar::host {

ChannelLink ChannelLink::split_off(SessionLink& link, protocol::Channel channel) {
    return {.channel = channel,
            .send = link.send.split_off(channel),
            .receive = link.receive.split_off(channel),
            .sender = link.listener.sender(),
            .peer = link.peer,
            .connection_id = link.connection_id};
}

Outcome<transport::SessionError> ChannelLink::seal(protocol::Frame& frame) {
    frame.channel = channel;
    frame.connection_id = connection_id;
    frame.session_marker = protocol::Frame::kMarkerV2;
    frame.seq = send.next_send_seq(channel);
    return send.encrypt_frame(frame);
}

}  // namespace quillomar::host

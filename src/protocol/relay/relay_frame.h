#pragma once

#include "protocol/frame.h"

namespace quillomar::protocol {

/// Returns a frame for messages between relays and their peers, such as registrations, keepalives and
/// attaches.
inline Frame relay_frame(std::uint64_t connection_id, Bytes payload) {
    Frame frame;
    frame.connection_id = connection_id;
    frame.session_marker = Frame::kMarkerV2;
    frame.payload_type = PayloadType::StunMsg;
    frame.extensions = {Extension::session()};
    frame.payload = std::move(payload);
    return frame;
}

}  // namespace quillomar::protocol

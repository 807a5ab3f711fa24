#pragma once

#include "protocol/frame.h"

namespace quillomar::protocol {

/// The frame in which relays and their peers exchange registrations, keepalives, attaches and the like.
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

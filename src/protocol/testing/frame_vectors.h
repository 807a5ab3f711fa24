#pragma once

#include "base/testing/vectors.h"
#include "protocol/frame.h"

namespace quillomar::testing {

/// Returns the frame that a test vector describes.
inline protocol::Frame frame_of(const Json& fields) {
    protocol::Frame frame;
    frame.connection_id = fields.at("connection_id");
    frame.session_marker = fields.at("session_marker");
    frame.seq = fields.at("seq");
    frame.timestamp_us = fields.at("timestamp_us");
    frame.channel = fields.at("channel");
    frame.stream_id = fields.at("stream_id");
    frame.flags = fields.at("flags");
    frame.payload_type = fields.at("payload_type");
    frame.aux_a = fields.at("aux_a");
    frame.aux_b = fields.at("aux_b");
    for (const Json& extension : fields.at("extensions")) {
        frame.extensions.push_back({extension.at(0), vector_bytes(extension.at(1))});
    }
    frame.payload = vector_bytes(fields.at("payload"));
    return frame;
}

}  // namespace quillomar::testing

#pragma once

#include <vector>

#include "base/bytes.h"
#include "base/result.h"
#include "protocol/frame.h"

namespace quillomar::host {

/// Frames that go out together, encoded one behind the other in one buffer.
class PacketBatch {
 public:
    /// Makes room for so many bytes on the wire.
    void reserve(std::size_t bytes) { encoded_.reserve(bytes); }
    /// The frame's own buffers are free to be used again afterwards.
    Outcome<protocol::ProtocolError> add(const protocol::Frame& frame);

    std::size_t size() const { return ends_.size(); }
    bool empty() const { return ends_.empty(); }
    std::size_t bytes() const { return encoded_.size(); }
    ByteView operator[](std::size_t index) const;

 private:
    Bytes encoded_;
    std::vector<std::size_t> ends_;
};

}  // namespace quillomar::host

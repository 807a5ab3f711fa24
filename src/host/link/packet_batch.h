#pragma once

#include <vector>

#include "base/bytes.h"
#include "base/result.h"
#include "protocol/frame.h"

namespace quillomar::host {

/// Encoded frames that are sent together. They share one buffer.
class PacketBatch {
 public:
    /// Reserves memory for this many encoded bytes.
    void reserve(std::size_t bytes) { encoded_.reserve(bytes); }
    /// Encodes the frame into the batch. The caller can reuse the frame afterwards.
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

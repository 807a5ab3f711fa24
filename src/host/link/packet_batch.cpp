#include "host/link/packet_batch.h"

namespace quillomar::host {

Outcome<protocol::ProtocolError> PacketBatch::add(const protocol::Frame& frame) {
    TRY_DO(frame.append_to(encoded_));
    ends_.push_back(encoded_.size());
    return {};
}

ByteView PacketBatch::operator[](std::size_t index) const {
    const std::size_t begin = index == 0 ? 0 : ends_[index - 1];
    return ByteView(encoded_).subspan(begin, ends_[index] - begin);
}

}  // namespace quillomar::host

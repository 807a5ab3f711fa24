#include "pop/federation/tunnel_frame_buffer.h"

#include <algorithm>
#include <cassert>

namespace quillomar::pop {
namespace {

constexpr std::size_t kPrefix = 4;
constexpr Duration kFrameTimeout = 5s;

}  // namespace

void TunnelFrameBuffer::append(ByteView bytes, Instant now) {
    assert(bytes.size() <= room());
    if (bytes.empty()) return;
    bytes_.append(bytes);
    arrivals_.push_back({bytes.size(), now});
}

std::expected<std::optional<protocol::TunnelFrame>, TunnelEnd> TunnelFrameBuffer::next() {
    if (bytes_.size() < kPrefix) return std::nullopt;
    const std::size_t length = base::ByteReader(bytes_.bytes()).u32();
    if (length > protocol::kMaxTunnelBodyLen) return fail(TunnelEnd::OversizedFrame);
    const std::size_t end = kPrefix + length;
    if (bytes_.size() < end) return std::nullopt;
    if (arrival_of(end - 1) - arrival_of(0) > kFrameTimeout) return fail(TunnelEnd::SlowFrame);
    auto frame = protocol::decode_tunnel_body(bytes_.bytes().subspan(kPrefix, length));
    if (!frame) return fail(TunnelEnd::Failure);
    drop(end);
    return frame;
}

bool TunnelFrameBuffer::is_overdue(Instant now) const {
    if (bytes_.empty() || now - arrival_of(0) <= kFrameTimeout) return false;
    return bytes_.size() < kPrefix || bytes_.size() < kPrefix + base::ByteReader(bytes_.bytes()).u32();
}

Instant TunnelFrameBuffer::arrival_of(std::size_t position) const {
    auto arrival = arrivals_.begin();
    for (; position >= arrival->bytes; ++arrival) position -= arrival->bytes;
    return arrival->at;
}

void TunnelFrameBuffer::drop(std::size_t count) {
    bytes_.drop(count);
    while (count > 0) {
        const std::size_t of_arrival = std::min(count, arrivals_.front().bytes);
        count -= of_arrival;
        arrivals_.front().bytes -= of_arrival;
        if (arrivals_.front().bytes == 0) arrivals_.pop_front();
    }
}

}  // namespace quillomar::pop

#include "pop/tcp/leg_stream.h"

#include <algorithm>

namespace quillomar::pop {

std::expected<std::size_t, std::string> LegStream::read(std::span<std::uint8_t> buffer) {
    const std::size_t kept = unfinished_.size();
    std::ranges::copy(unfinished_, buffer.begin());
    unfinished_.clear();
    const auto count = socket_->try_read(buffer.subspan(kept));
    if (!count && count.error().kind() == base::IoErrorKind::WouldBlock) return kept;
    if (!count) return fail(count.error().message());
    if (*count == 0) return fail(std::string("tcp stream closed"));
    return kept + *count;
}

void LegStream::write(ByteView bytes, Instant now) {
    if (!flushed()) return outgoing_.append(bytes);
    last_progress_ = now;
    outgoing_.append(bytes.subspan(try_write(bytes)));
}

void LegStream::flush(Instant now) {
    while (!flushed()) {
        const std::size_t count = try_write(outgoing_.bytes());
        if (count == 0) return;
        outgoing_.drop(count);
        last_progress_ = now;
    }
    outgoing_ = {};  // frees the memory, because there may be thousands of connections
}

std::size_t LegStream::try_write(ByteView bytes) {
    if (bytes.empty() || write_failed_) return bytes.size();
    const auto count = socket_->try_write(bytes);
    if (count) return *count;
    write_failed_ = count.error().kind() != base::IoErrorKind::WouldBlock;
    return write_failed_ ? bytes.size() : 0;
}

}  // namespace quillomar::pop

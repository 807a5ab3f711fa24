#include "host/relays/attach_stream.h"

#include <fmt/format.h>

#include <algorithm>

namespace quillomar::host {
namespace {

using base::IoError;
using base::IoErrorKind;
using protocol::Frame;

constexpr int kMaxUnknownFrames = 255;

}  // namespace

std::expected<std::optional<Frame>, std::string> AttachStream::next_frame() {
    while (true) {
        const ByteView waiting = ByteView(buffer_).subspan(taken_, received_ - taken_);
        if (waiting.size() < kPrefix) return std::nullopt;
        const std::uint32_t length = base::ByteReader(waiting).u32();
        if (length == 0 || length > Frame::kMaxLen)
            return fail(fmt::format("tcp bad frame length {}", length));
        if (waiting.size() < kPrefix + length) return std::nullopt;
        const ByteView encoded = waiting.subspan(kPrefix, length);
        taken_ += kPrefix + length;
        if (protocol::unknown_payload_type(encoded)) {
            if (++unknown_ <= kMaxUnknownFrames) continue;
            return fail(std::string("tcp: too many unknown-payload frames"));
        }
        unknown_ = 0;
        auto frame = Frame::decode(encoded);
        if (!frame) return fail("tcp frame decode: " + base::debug(frame.error()));
        return *std::move(frame);
    }
}

Outcome<IoError> AttachStream::receive() {
    std::copy(buffer_.begin() + static_cast<std::ptrdiff_t>(taken_),
              buffer_.begin() + static_cast<std::ptrdiff_t>(received_), buffer_.begin());
    received_ -= std::exchange(taken_, 0);
    const auto count = stream_.try_read(std::span(buffer_).subspan(received_));
    if (!count) return count.error().is_timeout() ? Outcome<IoError>() : fail(count.error());
    if (*count == 0) return fail(IoError::fixed(IoErrorKind::UnexpectedEof, "failed to fill whole buffer"));
    received_ += *count;
    return {};
}

std::expected<Frame, std::string> AttachStream::read_setup_frame(Instant deadline,
                                                                 const std::stop_token& stop) {
    while (true) {
        TRY(auto frame, next_frame());
        if (frame) return *std::move(frame);
        const auto ready = base::wait_for_input({stream_.fd()}, deadline, stop);
        const auto received =
            ready && !*ready ? fail(IoError::fixed(IoErrorKind::TimedOut, "attach set-up deadline passed"))
                             : receive();
        if (!received) return fail(fmt::format("{}: {}", reading(), received.error().message()));
    }
}

Outcome<std::string> AttachStream::write_frame(ByteView encoded, Instant deadline) const {
    Bytes record;
    base::ByteWriter(record).u32(static_cast<std::uint32_t>(encoded.size())).bytes(encoded);
    const auto written = write_all_with_deadline(record, deadline);
    return written ? Outcome<std::string>() : fail("tcp write frame: " + written.error().message());
}

Outcome<IoError> AttachStream::write_all_with_deadline(ByteView bytes, Instant deadline) const {
    const auto written = stream_.write_all(bytes, deadline);
    if (written || !written.error().is_timeout()) return written;
    return fail(IoError::fixed(IoErrorKind::TimedOut,
                               "write deadline passed with the frame unwritten; the peer is not reading"));
}

}  // namespace quillomar::host

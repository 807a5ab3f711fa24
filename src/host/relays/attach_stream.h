#pragma once

#include <string>
#include <string_view>

#include "base/tcp_stream.h"
#include "protocol/frame.h"

namespace quillomar::host {

/// The frames on a TCP connection to a relay, each behind its length. One thread reads; others may write
/// whole frames, one at a time.
class AttachStream {
 public:
    explicit AttachStream(base::TcpStream stream) : stream_(std::move(stream)) {}

    /// A frame that has come already, if there is one. Those of kinds unknown here are skipped.
    std::expected<std::optional<protocol::Frame>, std::string> next_frame();
    /// Takes what has come, without waiting.
    Outcome<base::IoError> receive();
    /// What a failure now interrupts.
    std::string_view reading() const {
        return received_ - taken_ < kPrefix ? "tcp read len" : "tcp read frame";
    }

    /// Waits for the next frame.
    std::expected<protocol::Frame, std::string> read_setup_frame(Instant deadline,
                                                                 const std::stop_token& stop);

    /// The error says that the relay doesn't read, when nothing else was wrong.
    Outcome<std::string> write_frame(ByteView encoded, Instant deadline) const;
    Outcome<base::IoError> write_all_with_deadline(ByteView bytes, Instant deadline) const;

    const base::TcpStream& socket() const { return stream_; }

 private:
    static constexpr std::size_t kPrefix = 4;

    base::TcpStream stream_;
    Bytes buffer_ = Bytes(16 * (kPrefix + protocol::Frame::kMaxLen));
    std::size_t taken_ = 0, received_ = 0;
    int unknown_ = 0;  // in a row
};

}  // namespace quillomar::host

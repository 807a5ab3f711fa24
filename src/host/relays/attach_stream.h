#pragma once

#include <string>
#include <string_view>

#include "base/tcp_stream.h"
#include "protocol/frame.h"

namespace quillomar::host {

/// Sends and receives frames over a TCP connection to a relay, each with its length in front. One thread
/// reads. Other threads may write complete frames, one at a time.
class AttachStream {
 public:
    explicit AttachStream(base::TcpStream stream) : stream_(std::move(stream)) {}

    /// Returns the next frame that has been received completely, or std::nullopt if there is none. Skips
    /// frames of unknown types.
    std::expected<std::optional<protocol::Frame>, std::string> next_frame();
    /// Reads the available data into the buffer. Doesn't block.
    Outcome<base::IoError> receive();
    /// Describes the current read operation, for error messages.
    std::string_view reading() const {
        return received_ - taken_ < kPrefix ? "tcp read len" : "tcp read frame";
    }

    /// Returns true if the last received frame is complete.
    bool between_frames() const { return received_ == taken_; }

    /// Blocks until the next frame arrives.
    std::expected<protocol::Frame, std::string> read_setup_frame(Instant deadline,
                                                                 const std::stop_token& stop);

    /// If the deadline passes, the error says that the relay doesn't read.
    Outcome<std::string> write_frame(ByteView encoded, Instant deadline) const;
    Outcome<base::IoError> write_all_with_deadline(ByteView bytes, Instant deadline) const;

    const base::TcpStream& socket() const { return stream_; }

 private:
    static constexpr std::size_t kPrefix = 4;

    base::TcpStream stream_;
    Bytes buffer_ = Bytes(16 * (kPrefix + protocol::Frame::kMaxLen));
    std::size_t taken_ = 0, received_ = 0;
    int unknown_ = 0;  // consecutive frames of unknown types
};

}  // namespace quillomar::host

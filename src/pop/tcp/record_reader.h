#pragma once

#include "base/tcp_stream.h"
#include "protocol/relay/admission_material.h"

/// Everything on a TCP stream of the relay, in both directions, comes in records: the length of a frame, and
/// the frame.
namespace quillomar::pop {

constexpr std::size_t kRecordPrefix = 4;

/// The length of the frame behind this prefix; an error when it can't be one. `material` says what it means
/// when admission material comes there.
std::expected<std::size_t, std::string> frame_length(std::uint32_t prefix, std::string_view material);

/// Reads a stream that has just come, one record at a time and not a byte beyond it: the next one may be for
/// somebody else. Errors are the words of the log.
class RecordReader {
 public:
    /// Nothing as long as a part of the frame is missing.
    std::expected<std::optional<Bytes>, std::string> read_frame(const base::TcpStream& stream);
    /// The same of the record that holds admission material.
    std::expected<std::optional<protocol::AdmissionMaterial>, std::string> read_envelope(
        const base::TcpStream& stream);
    /// What is wrong when the stream has taken too long.
    std::string late() const;

 private:
    std::expected<bool, std::string> read_until(const base::TcpStream& stream, std::size_t size,
                                                std::string_view step);

    Bytes record_;
    std::string_view step_ = "read len";
};

}  // namespace quillomar::pop

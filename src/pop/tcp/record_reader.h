#pragma once

#include "base/tcp_stream.h"
#include "protocol/relay/admission_material.h"

/// All data in the relay's TCP streams consists of records: the length of a frame, followed by the frame.
namespace quillomar::pop {

constexpr std::size_t kRecordPrefix = 4;

/// Returns the length of the frame after this prefix, or an error if the length is invalid. `material` is the
/// error message in case the prefix belongs to admission documents.
std::expected<std::size_t, std::string> frame_length(std::uint32_t prefix, std::string_view material);

/// Reads single records from a new stream. Never reads past the end of a record, because another class may
/// process the next one. Errors are messages for the log.
class RecordReader {
 public:
    /// Returns std::nullopt if the frame isn't complete yet.
    std::expected<std::optional<Bytes>, std::string> read_frame(const base::TcpStream& stream);
    /// Like read_frame(), but reads a record with admission documents.
    std::expected<std::optional<protocol::AdmissionMaterial>, std::string> read_envelope(
        const base::TcpStream& stream);
    /// Returns the error message for a timeout.
    std::string timeout_error() const;

 private:
    std::expected<bool, std::string> read_until(const base::TcpStream& stream, std::size_t size,
                                                std::string_view step);

    Bytes record_;
    std::string_view step_ = "read len";
};

}  // namespace quillomar::pop

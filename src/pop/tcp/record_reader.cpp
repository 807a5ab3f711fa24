#include "pop/tcp/record_reader.h"

#include <fmt/format.h>

#include <utility>

#include "protocol/frame.h"

namespace quillomar::pop {

using protocol::EnvelopePrelude;

std::expected<std::size_t, std::string> frame_length(std::uint32_t prefix, std::string_view material) {
    if (prefix >= 1 && prefix <= protocol::Frame::kMaxLen) return prefix;
    if (prefix == EnvelopePrelude::kDiscriminator)
        return fail(fmt::format("admission-material record {}", material));
    return fail(fmt::format("bad record discriminator {:#010x}: {}", prefix,
                            base::debug(protocol::envelope_error::UnknownDiscriminator{prefix})));
}

std::expected<std::optional<Bytes>, std::string> RecordReader::read_frame(const base::TcpStream& stream) {
    TRY(const bool has_prefix, read_until(stream, kRecordPrefix, "read len"));
    if (!has_prefix) return std::nullopt;
    TRY(const std::size_t length,
        frame_length(base::ByteReader(record_).u32(), "on a stream that does not accept it"));
    TRY(const bool complete, read_until(stream, kRecordPrefix + length, "read frame"));
    if (!complete) return std::nullopt;
    Bytes frame = std::exchange(record_, {});
    frame.erase(frame.begin(), frame.begin() + kRecordPrefix);
    return frame;
}

std::expected<std::optional<protocol::AdmissionMaterial>, std::string> RecordReader::read_envelope(
    const base::TcpStream& stream) {
    TRY(const bool has_prefix, read_until(stream, kRecordPrefix, "envelope discriminator read"));
    if (!has_prefix) return std::nullopt;
    if (const std::uint32_t prefix = base::ByteReader(record_).u32();
        prefix != EnvelopePrelude::kDiscriminator) {
        TRY(const std::size_t length, frame_length(prefix, ""));
        return fail(fmt::format("expected an admission envelope, got a {}-byte legacy frame", length));
    }
    TRY(const bool has_prelude, read_until(stream, EnvelopePrelude::kLen, "envelope prelude read"));
    if (!has_prelude) return std::nullopt;
    const auto prelude = protocol::decode_envelope_prelude(std::span(record_).first<EnvelopePrelude::kLen>());
    if (!prelude) return fail("envelope prelude rejected: " + base::debug(prelude.error()));
    TRY(const bool complete,
        read_until(stream, EnvelopePrelude::kLen + prelude->body_length, "envelope body read"));
    if (!complete) return std::nullopt;
    const Bytes envelope = std::exchange(record_, {});
    auto material =
        protocol::decode_envelope_body(*prelude, ByteView(envelope).subspan(EnvelopePrelude::kLen));
    if (!material) return fail("envelope body malformed: " + base::debug(material.error()));
    return *std::move(material);
}

std::string RecordReader::timeout_error() const {
    return fmt::format("{}: tcp attach first frame deadline exceeded", step_);
}

std::expected<bool, std::string> RecordReader::read_until(const base::TcpStream& stream, std::size_t size,
                                                          std::string_view step) {
    while (record_.size() < size) {
        step_ = step;
        const std::size_t has = record_.size();
        record_.resize(size);
        const auto count = stream.try_read(std::span(record_).subspan(has));
        record_.resize(has + count.value_or(0));
        if (!count && count.error().kind() == base::IoErrorKind::WouldBlock) return false;
        if (!count) return fail(fmt::format("{}: {}", step, count.error().message()));
        if (*count == 0) return fail(fmt::format("{}: early eof", step));
    }
    return true;
}

}  // namespace quillomar::pop

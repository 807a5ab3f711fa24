#pragma once

#include <cstdint>
#include <variant>

#include "base/debug_form.h"

namespace quillomar::protocol {

/// The reasons why a text in a single frame is invalid.
namespace clipboard_payload_error {

struct BufferTooSmall {
    std::size_t length;
    DEBUG_PAYLOAD(BufferTooSmall, length)
};
struct UnsupportedFormat {
    std::uint8_t format;
    DEBUG_PAYLOAD(UnsupportedFormat, format)
};
struct UnsupportedCompression {
    std::uint8_t compression;
    DEBUG_PAYLOAD(UnsupportedCompression, compression)
};
struct LengthMismatch {
    std::size_t declared;
    std::size_t actual;
    DEBUG_FIELDS(LengthMismatch, declared, actual)
};
struct ContentTooLarge {
    std::size_t length;
    DEBUG_PAYLOAD(ContentTooLarge, length)
};
struct InvalidUtf8 {
    DEBUG_NAME(InvalidUtf8)
};
struct BadCrc {
    std::uint32_t computed;
    std::uint32_t declared;
    DEBUG_FIELDS(BadCrc, computed, declared)
};

}  // namespace clipboard_payload_error

using ClipboardPayloadError =
    std::variant<clipboard_payload_error::BufferTooSmall, clipboard_payload_error::UnsupportedFormat,
                 clipboard_payload_error::UnsupportedCompression, clipboard_payload_error::LengthMismatch,
                 clipboard_payload_error::ContentTooLarge, clipboard_payload_error::InvalidUtf8,
                 clipboard_payload_error::BadCrc>;

/// The reasons why a chunk or an acknowledgement is invalid.
namespace clipboard_chunk_error {

struct TooShort {
    std::size_t length;
    DEBUG_PAYLOAD(TooShort, length)
};
struct WrongFormat {
    std::uint8_t format;
    DEBUG_PAYLOAD(WrongFormat, format)
};
struct UnsupportedVersion {
    std::uint8_t version;
    DEBUG_PAYLOAD(UnsupportedVersion, version)
};
struct ReservedNonZero {
    DEBUG_NAME(ReservedNonZero)
};
struct EmptyText {
    DEBUG_NAME(EmptyText)
};
struct TextTooLarge {
    std::size_t length;
    DEBUG_PAYLOAD(TextTooLarge, length)
};
struct BadChunkSize {
    std::uint16_t size;
    DEBUG_PAYLOAD(BadChunkSize, size)
};
struct CountMismatch {
    std::size_t declared;
    std::size_t expected;
    DEBUG_FIELDS(CountMismatch, declared, expected)
};
struct IndexOutOfRange {
    std::uint16_t index;
    std::uint16_t count;
    DEBUG_FIELDS(IndexOutOfRange, index, count)
};
struct DataLenMismatch {
    std::size_t declared;
    std::size_t actual;
    DEBUG_FIELDS(DataLenMismatch, declared, actual)
};
struct UnknownStatus {
    std::uint8_t status;
    DEBUG_PAYLOAD(UnknownStatus, status)
};
struct BitmapLen {
    std::size_t expected;
    std::size_t actual;
    DEBUG_FIELDS(BitmapLen, expected, actual)
};
struct BitmapPadding {
    DEBUG_NAME(BitmapPadding)
};
struct CountTooLarge {
    std::size_t count;
    DEBUG_PAYLOAD(CountTooLarge, count)
};

}  // namespace clipboard_chunk_error

using ClipboardChunkError =
    std::variant<clipboard_chunk_error::TooShort, clipboard_chunk_error::WrongFormat,
                 clipboard_chunk_error::UnsupportedVersion, clipboard_chunk_error::ReservedNonZero,
                 clipboard_chunk_error::EmptyText, clipboard_chunk_error::TextTooLarge,
                 clipboard_chunk_error::BadChunkSize, clipboard_chunk_error::CountMismatch,
                 clipboard_chunk_error::IndexOutOfRange, clipboard_chunk_error::DataLenMismatch,
                 clipboard_chunk_error::UnknownStatus, clipboard_chunk_error::BitmapLen,
                 clipboard_chunk_error::BitmapPadding, clipboard_chunk_error::CountTooLarge>;

namespace clipboard_wire_error {

struct Text {
    ClipboardPayloadError error;
    DEBUG_PAYLOAD(Text, error)
};
struct Chunk {
    ClipboardChunkError error;
    DEBUG_PAYLOAD(Chunk, error)
};
struct Empty {
    DEBUG_NAME(Empty)
};

}  // namespace clipboard_wire_error

using ClipboardWireError =
    std::variant<clipboard_wire_error::Text, clipboard_wire_error::Chunk, clipboard_wire_error::Empty>;

}  // namespace quillomar::protocol

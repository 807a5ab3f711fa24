#pragma once

#include <cstdint>
#include <variant>

#include "base/debug_form.h"
#include "protocol/payload_type.h"

namespace quillomar::protocol {

enum class FileTransferState : std::uint8_t {
    Idle = 0,
    Offered = 1,
    Digested = 2,
    Accepted = 3,
    Streaming = 4,
    Done = 5,
    Cancelled = 6,
    Error = 7,
};

/// The reasons why a message of the file channel is invalid, or not allowed in the current state of a
/// transfer.
namespace file_payload_error {

struct TooShort {
    std::size_t actual;
    DEBUG_FIELDS(TooShort, actual)
};
struct NotFilePayload {
    PayloadType payload_type;
    DEBUG_FIELDS(NotFilePayload, payload_type)
};
struct BadVersion {
    std::uint8_t version;
    DEBUG_FIELDS(BadVersion, version)
};
struct NonBlockTooLarge {
    std::size_t actual;
    std::size_t max;
    DEBUG_FIELDS(NonBlockTooLarge, actual, max)
};
struct BlockDataTooLarge {
    std::size_t actual;
    std::size_t max;
    DEBUG_FIELDS(BlockDataTooLarge, actual, max)
};
struct EmptyBlock {
    std::uint64_t offset;
    DEBUG_FIELDS(EmptyBlock, offset)
};
struct BlockOutOfRange {
    std::uint64_t offset;
    std::uint64_t len;
    std::uint64_t negotiated_size;
    DEBUG_FIELDS(BlockOutOfRange, offset, len, negotiated_size)
};
/// The length that results from the fields of a body or block, and the received length.
struct BlockDataLengthMismatch {
    std::size_t declared;
    std::size_t actual;
    DEBUG_FIELDS(BlockDataLengthMismatch, declared, actual)
};
struct BadBlockCrc {
    std::uint32_t computed;
    std::uint32_t declared;
    DEBUG_FIELDS(BadBlockCrc, computed, declared)
};
struct BadUtf8 {
    DEBUG_NAME(BadUtf8)
};
struct StringTooLarge {
    std::size_t actual;
    std::size_t max;
    DEBUG_FIELDS(StringTooLarge, actual, max)
};
struct TooManyEntries {
    std::size_t actual;
    std::size_t max;
    DEBUG_FIELDS(TooManyEntries, actual, max)
};
struct DigestTooLarge {
    std::size_t actual;
    std::size_t max;
    DEBUG_FIELDS(DigestTooLarge, actual, max)
};
struct UnknownEnum {
    std::uint8_t value;
    DEBUG_FIELDS(UnknownEnum, value)
};
struct StateViolation {
    FileTransferState state;
    PayloadType payload_type;
    DEBUG_FIELDS(StateViolation, state, payload_type)
};
struct NonContiguousBlock {
    std::uint64_t expected;
    std::uint64_t actual;
    DEBUG_FIELDS(NonContiguousBlock, expected, actual)
};
struct OverlappingBlock {
    std::uint64_t expected;
    std::uint64_t offset;
    std::uint64_t len;
    DEBUG_FIELDS(OverlappingBlock, expected, offset, len)
};
struct BlockIndexMismatch {
    std::uint64_t expected;
    std::uint64_t actual;
    DEBUG_FIELDS(BlockIndexMismatch, expected, actual)
};

}  // namespace file_payload_error

using FilePayloadError =
    std::variant<file_payload_error::TooShort, file_payload_error::NotFilePayload,
                 file_payload_error::BadVersion, file_payload_error::NonBlockTooLarge,
                 file_payload_error::BlockDataTooLarge, file_payload_error::EmptyBlock,
                 file_payload_error::BlockOutOfRange, file_payload_error::BlockDataLengthMismatch,
                 file_payload_error::BadBlockCrc, file_payload_error::BadUtf8,
                 file_payload_error::StringTooLarge, file_payload_error::TooManyEntries,
                 file_payload_error::DigestTooLarge, file_payload_error::UnknownEnum,
                 file_payload_error::StateViolation, file_payload_error::NonContiguousBlock,
                 file_payload_error::OverlappingBlock, file_payload_error::BlockIndexMismatch>;

}  // namespace quillomar::protocol

#pragma once

#include <cstdint>
#include <variant>

#include "base/debug_form.h"

namespace quillomar::protocol {

/// The reasons why a video frame, a chunk or a repair request is invalid.
namespace video_error {

struct BufferTooSmall {
    DEBUG_NAME(BufferTooSmall)
};
struct InvalidSchemaVersion {
    std::uint8_t version;
    DEBUG_PAYLOAD(InvalidSchemaVersion, version)
};
struct UnknownCodec {
    std::uint8_t codec;
    DEBUG_PAYLOAD(UnknownCodec, codec)
};
struct BadCrc {
    std::uint32_t computed;
    std::uint32_t declared;
    DEBUG_FIELDS(BadCrc, computed, declared)
};
struct ChunkBytesMismatch {
    std::uint16_t declared;
    std::size_t actual;
    DEBUG_FIELDS(ChunkBytesMismatch, declared, actual)
};
struct ChunkBytesZero {
    DEBUG_NAME(ChunkBytesZero)
};
struct OffsetExceedsFrame {
    std::uint32_t offset;
    std::uint16_t chunk_bytes;
    std::uint32_t coded_frame_bytes;
    DEBUG_FIELDS(OffsetExceedsFrame, offset, chunk_bytes, coded_frame_bytes)
};
struct EncodeDeltaInverted {
    DEBUG_NAME(EncodeDeltaInverted)
};
struct QualityLayerNotZero {
    std::uint8_t layer;
    DEBUG_PAYLOAD(QualityLayerNotZero, layer)
};
struct ReservedNotZero {
    std::uint8_t value;
    DEBUG_PAYLOAD(ReservedNotZero, value)
};
struct FecParityInvalidGroup {
    DEBUG_NAME(FecParityInvalidGroup)
};
struct FecParityRequiresKeyframe {
    DEBUG_NAME(FecParityRequiresKeyframe)
};
struct FecParityMarkedEndOfFrame {
    DEBUG_NAME(FecParityMarkedEndOfFrame)
};
struct EncodedFrameZeroBytes {
    DEBUG_NAME(EncodedFrameZeroBytes)
};
struct EncodedFrameTooLarge {
    std::size_t length;
    DEBUG_PAYLOAD(EncodedFrameTooLarge, length)
};
struct KeyframeMustHaveZeroDependency {
    DEBUG_NAME(KeyframeMustHaveZeroDependency)
};
struct NonKeyframeBeforeFirstKeyframe {
    DEBUG_NAME(NonKeyframeBeforeFirstKeyframe)
};
struct MonitorIdOutOfRange {
    std::uint8_t monitor_id;
    DEBUG_PAYLOAD(MonitorIdOutOfRange, monitor_id)
};
struct PacketBudgetExhausted {
    DEBUG_NAME(PacketBudgetExhausted)
};
struct EndOfFrameFlagOnNonFinalChunk {
    DEBUG_NAME(EndOfFrameFlagOnNonFinalChunk)
};
struct FinalChunkMissingEndOfFrame {
    DEBUG_NAME(FinalChunkMissingEndOfFrame)
};
struct InvariantMismatch {
    DEBUG_NAME(InvariantMismatch)
};
struct DuplicateChunk {
    std::uint32_t offset;
    DEBUG_FIELDS(DuplicateChunk, offset)
};
struct OverlappingChunk {
    std::uint32_t offset;
    std::uint32_t prev_end;
    DEBUG_FIELDS(OverlappingChunk, offset, prev_end)
};
struct IncompleteFrame {
    std::uint32_t expected_offset;
    std::uint32_t actual_offset;
    DEBUG_FIELDS(IncompleteFrame, expected_offset, actual_offset)
};
struct AssemblyBufferFull {
    DEBUG_NAME(AssemblyBufferFull)
};
struct VideoRepairEmpty {
    DEBUG_NAME(VideoRepairEmpty)
};
struct VideoRepairTooManyRequests {
    std::size_t actual;
    DEBUG_FIELDS(VideoRepairTooManyRequests, actual)
};
struct VideoRepairBadLength {
    std::size_t expected;
    std::size_t actual;
    DEBUG_FIELDS(VideoRepairBadLength, expected, actual)
};

}  // namespace video_error

using VideoPayloadError =
    std::variant<video_error::BufferTooSmall, video_error::InvalidSchemaVersion, video_error::UnknownCodec,
                 video_error::BadCrc, video_error::ChunkBytesMismatch, video_error::ChunkBytesZero,
                 video_error::OffsetExceedsFrame, video_error::EncodeDeltaInverted,
                 video_error::QualityLayerNotZero, video_error::ReservedNotZero,
                 video_error::FecParityInvalidGroup, video_error::FecParityRequiresKeyframe,
                 video_error::FecParityMarkedEndOfFrame, video_error::EncodedFrameZeroBytes,
                 video_error::EncodedFrameTooLarge, video_error::KeyframeMustHaveZeroDependency,
                 video_error::NonKeyframeBeforeFirstKeyframe, video_error::MonitorIdOutOfRange,
                 video_error::PacketBudgetExhausted, video_error::EndOfFrameFlagOnNonFinalChunk,
                 video_error::FinalChunkMissingEndOfFrame, video_error::InvariantMismatch,
                 video_error::DuplicateChunk, video_error::OverlappingChunk, video_error::IncompleteFrame,
                 video_error::AssemblyBufferFull, video_error::VideoRepairEmpty,
                 video_error::VideoRepairTooManyRequests, video_error::VideoRepairBadLength>;

}  // namespace quillomar::protocol

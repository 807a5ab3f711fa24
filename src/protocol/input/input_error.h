#pragma once

#include <cstdint>
#include <variant>

#include "base/debug_form.h"

namespace quillomar::protocol {

enum class EventKind : std::uint8_t { Keyboard = 1, Mouse = 2, Scroll = 3, Touch = 4, Pen = 5 };

/// The reasons why an input event or its acknowledgement is invalid.
namespace input_error {

struct BufferTooSmall {
    DEBUG_NAME(BufferTooSmall)
};
struct InvalidSchemaVersion {
    std::uint8_t byte;
    DEBUG_PAYLOAD(InvalidSchemaVersion, byte)
};
struct UnknownEventKind {
    std::uint8_t byte;
    DEBUG_PAYLOAD(UnknownEventKind, byte)
};
struct UnknownKeyAction {
    std::uint8_t byte;
    DEBUG_PAYLOAD(UnknownKeyAction, byte)
};
struct UnknownPointerAction {
    std::uint8_t byte;
    DEBUG_PAYLOAD(UnknownPointerAction, byte)
};
struct UnknownScrollAxis {
    std::uint8_t byte;
    DEBUG_PAYLOAD(UnknownScrollAxis, byte)
};
struct UnknownScrollPhase {
    std::uint8_t byte;
    DEBUG_PAYLOAD(UnknownScrollPhase, byte)
};
struct ScrollPayloadLength {
    std::size_t length;
    DEBUG_PAYLOAD(ScrollPayloadLength, length)
};
struct UnknownAckStatus {
    std::uint8_t byte;
    DEBUG_PAYLOAD(UnknownAckStatus, byte)
};
struct AckPayloadLength {
    std::size_t length;
    DEBUG_PAYLOAD(AckPayloadLength, length)
};
struct AckLastBeforeFirst {
    std::uint64_t first;
    std::uint64_t last;
    DEBUG_FIELDS(AckLastBeforeFirst, first, last)
};
struct UnknownTouchAction {
    std::uint8_t byte;
    DEBUG_PAYLOAD(UnknownTouchAction, byte)
};
struct UnknownContactSchema {
    std::uint8_t byte;
    DEBUG_PAYLOAD(UnknownContactSchema, byte)
};
struct TouchContactLength {
    std::size_t length;
    DEBUG_PAYLOAD(TouchContactLength, length)
};
struct TouchHeaderTooShort {
    std::size_t length;
    DEBUG_PAYLOAD(TouchHeaderTooShort, length)
};
struct TouchCountZero {
    DEBUG_NAME(TouchCountZero)
};
struct TouchCountTooLarge {
    std::size_t count;
    DEBUG_PAYLOAD(TouchCountTooLarge, count)
};
struct ContactBytesMismatch {
    std::size_t declared;
    std::size_t expected;
    DEBUG_FIELDS(ContactBytesMismatch, declared, expected)
};
struct ReservedContactFlagsNonZero {
    std::uint16_t flags;
    DEBUG_PAYLOAD(ReservedContactFlagsNonZero, flags)
};
struct PayloadTooLarge {
    std::size_t length;
    DEBUG_PAYLOAD(PayloadTooLarge, length)
};
struct UnknownPenAction {
    std::uint8_t byte;
    DEBUG_PAYLOAD(UnknownPenAction, byte)
};
struct PenPayloadLength {
    std::size_t length;
    DEBUG_PAYLOAD(PenPayloadLength, length)
};
struct InvalidEraserValue {
    std::uint8_t byte;
    DEBUG_PAYLOAD(InvalidEraserValue, byte)
};
struct BadCrc {
    std::uint32_t computed;
    std::uint32_t declared;
    DEBUG_FIELDS(BadCrc, computed, declared)
};
struct PayloadBytesMismatch {
    std::size_t declared;
    std::size_t actual;
    DEBUG_FIELDS(PayloadBytesMismatch, declared, actual)
};
struct KeyboardPayloadLength {
    std::size_t length;
    DEBUG_PAYLOAD(KeyboardPayloadLength, length)
};
struct MousePayloadLength {
    std::size_t length;
    DEBUG_PAYLOAD(MousePayloadLength, length)
};
struct ReservedByteNonZero {
    std::uint8_t byte;
    DEBUG_PAYLOAD(ReservedByteNonZero, byte)
};
struct ReservedModifiersNonZero {
    std::uint16_t value;
    DEBUG_PAYLOAD(ReservedModifiersNonZero, value)
};
struct ReservedSemanticFlagsNonZero {
    std::uint16_t value;
    DEBUG_PAYLOAD(ReservedSemanticFlagsNonZero, value)
};
struct ReservedButtonBits {
    std::uint16_t value;
    DEBUG_PAYLOAD(ReservedButtonBits, value)
};
struct LogicalCodepointMustBeZero {
    DEBUG_NAME(LogicalCodepointMustBeZero)
};
struct Replayed {
    std::uint64_t event_id;
    std::uint64_t last;
    DEBUG_FIELDS(Replayed, event_id, last)
};
struct UnsupportedEventKind {
    EventKind kind;
    DEBUG_PAYLOAD(UnsupportedEventKind, kind)
};

}  // namespace input_error

using InputPayloadError = std::variant<
    input_error::BufferTooSmall, input_error::InvalidSchemaVersion, input_error::UnknownEventKind,
    input_error::UnknownKeyAction, input_error::UnknownPointerAction, input_error::UnknownScrollAxis,
    input_error::UnknownScrollPhase, input_error::ScrollPayloadLength, input_error::UnknownAckStatus,
    input_error::AckPayloadLength, input_error::AckLastBeforeFirst, input_error::UnknownTouchAction,
    input_error::UnknownContactSchema, input_error::TouchContactLength, input_error::TouchHeaderTooShort,
    input_error::TouchCountZero, input_error::TouchCountTooLarge, input_error::ContactBytesMismatch,
    input_error::ReservedContactFlagsNonZero, input_error::PayloadTooLarge, input_error::UnknownPenAction,
    input_error::PenPayloadLength, input_error::InvalidEraserValue, input_error::BadCrc,
    input_error::PayloadBytesMismatch, input_error::KeyboardPayloadLength, input_error::MousePayloadLength,
    input_error::ReservedByteNonZero, input_error::ReservedModifiersNonZero,
    input_error::ReservedSemanticFlagsNonZero, input_error::ReservedButtonBits,
    input_error::LogicalCodepointMustBeZero, input_error::Replayed, input_error::UnsupportedEventKind>;

}  // namespace quillomar::protocol

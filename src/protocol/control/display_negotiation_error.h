#pragma once

#include <cstdint>
#include <string_view>
#include <variant>

#include "base/debug_form.h"

namespace quillomar::protocol {

/// The reasons why a message about the size of the video is invalid.
namespace display_negotiation_error {

struct Truncated {
    std::string_view field;
    std::uint64_t need;
    std::size_t have;
    DEBUG_FIELDS(Truncated, field, need, have)
};
struct BadReserved {
    std::uint8_t got;
    DEBUG_FIELDS(BadReserved, got)
};
struct LengthMismatch {
    std::uint16_t declared;
    std::size_t actual;
    DEBUG_FIELDS(LengthMismatch, declared, actual)
};
struct UnknownKind {
    std::uint8_t got;
    DEBUG_FIELDS(UnknownKind, got)
};
struct TrailingBytes {
    std::size_t count;
    DEBUG_FIELDS(TrailingBytes, count)
};
struct FieldTooLong {
    std::string_view field;
    std::uint16_t got;
    std::uint16_t max;
    DEBUG_FIELDS(FieldTooLong, field, got, max)
};
struct InvalidField {
    std::string_view field;
    std::string_view reason;
    DEBUG_FIELDS(InvalidField, field, reason)
};

}  // namespace display_negotiation_error

using DisplayNegotiationError =
    std::variant<display_negotiation_error::Truncated, display_negotiation_error::BadReserved,
                 display_negotiation_error::LengthMismatch, display_negotiation_error::UnknownKind,
                 display_negotiation_error::TrailingBytes, display_negotiation_error::FieldTooLong,
                 display_negotiation_error::InvalidField>;

}  // namespace quillomar::protocol

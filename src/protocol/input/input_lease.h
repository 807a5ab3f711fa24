#pragma once

#include <cstdint>
#include <expected>
#include <variant>

#include "base/bytes.h"
#include "base/debug_form.h"

namespace quillomar::protocol {

/// The reasons why a message about the input lease is invalid.
namespace input_lease_error {

struct WrongLength {
    std::size_t actual;
    DEBUG_PAYLOAD(WrongLength, actual)
};
struct UnknownKind {
    std::uint8_t byte;
    DEBUG_PAYLOAD(UnknownKind, byte)
};
struct UnknownReason {
    std::uint8_t byte;
    DEBUG_PAYLOAD(UnknownReason, byte)
};
struct ReservedFlagBitsNonZero {
    std::uint8_t byte;
    DEBUG_PAYLOAD(ReservedFlagBitsNonZero, byte)
};
struct ReservedByteNonZero {
    std::uint8_t byte;
    DEBUG_PAYLOAD(ReservedByteNonZero, byte)
};

}  // namespace input_lease_error

using InputLeaseBodyError =
    std::variant<input_lease_error::WrongLength, input_lease_error::UnknownKind,
                 input_lease_error::UnknownReason, input_lease_error::ReservedFlagBitsNonZero,
                 input_lease_error::ReservedByteNonZero>;

enum class LeaseAction : std::uint8_t {
    Request = 1,
    Grant = 2,
    Deny = 3,
    Yield = 4,
    Release = 5,
    Status = 6,
    Preempt = 7,
    Resume = 8,
};

/// A controller's request to share the host's keyboard and pointer with other controllers. Hosts decode it,
/// but current controllers never send it, and nothing uses its fields.
struct InputLeaseBody {
    LeaseAction action = LeaseAction::Request;
    std::uint8_t status = 0;
    std::uint32_t controller_ref = 0;
    bool flag_0 = false;
    bool flag_1 = false;

    static std::expected<InputLeaseBody, InputLeaseBodyError> decode(ByteView payload);
    DEBUG_FIELDS(InputLeaseBody, action, status, controller_ref, flag_0, flag_1)
};

}  // namespace quillomar::protocol

#include "protocol/input/input_lease.h"

#include "base/result.h"

namespace quillomar::protocol {

using namespace input_lease_error;

std::expected<InputLeaseBody, InputLeaseBodyError> InputLeaseBody::decode(ByteView payload) {
    if (payload.size() != 8) return fail(WrongLength{payload.size()});
    base::ByteReader reader(payload);
    std::uint8_t action = reader.u8();
    std::uint8_t status = reader.u8();
    std::uint32_t controller_ref = reader.u32();
    std::uint8_t flags = reader.u8();
    std::uint8_t reserved = reader.u8();
    const auto known_action = base::enumerator<LeaseAction>(action);
    if (!known_action) return fail(UnknownKind{action});
    if (status > 6) return fail(UnknownReason{status});
    if (flags > 3) return fail(ReservedFlagBitsNonZero{flags});
    if (reserved != 0) return fail(ReservedByteNonZero{reserved});
    return InputLeaseBody{*known_action, status, controller_ref, (flags & 1) != 0, (flags & 2) != 0};
}

}  // namespace quillomar::protocol

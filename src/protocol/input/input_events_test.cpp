#include "protocol/input/input_events.h"

#include <gtest/gtest.h>

#include "base/crc32c.h"

namespace quillomar::protocol {
namespace {

InputEventPacket event(decltype(InputEventPacket::body) body) {
    InputEventPacket packet;
    packet.event_id = 1;
    packet.body = std::move(body);
    return packet;
}

/// Decodes an event after changing one byte and correcting the header's checksum.
std::string decode_changed(const InputEventPacket& packet, std::size_t at, std::uint8_t value) {
    Bytes encoded = packet.encode().value();
    encoded[at] = value;
    base::put_big_endian(&encoded[32], base::crc32c(ByteView(encoded).first(32)));
    auto decoded = InputEventPacket::decode(encoded);
    return decoded ? "accepted" : base::debug(decoded.error());
}

TEST(InputEvents, RejectFieldsOutOfRange) {
    const InputEventPacket key = event(KeyboardPayload{});
    const InputEventPacket mouse = event(MousePayload{});
    const InputEventPacket scroll = event(ScrollPayload{});
    const InputEventPacket touch = event(TouchPayload{TouchAction::Begin, {TouchContact{}, TouchContact{}}});
    const InputEventPacket pen = event(PenPayload{});
    struct Case {
        const InputEventPacket& packet;
        std::size_t at;
        std::uint8_t value;
        std::string_view expected;
    };
    for (const Case& c : {
             Case{key, 0, 2, "InvalidSchemaVersion(2)"},
             Case{key, 1, 0, "UnknownEventKind(0)"},
             Case{key, 1, 6, "UnknownEventKind(6)"},
             Case{key, 27, 63, "accepted"},
             Case{key, 31, 16, "ReservedSemanticFlagsNonZero(16)"},
             Case{key, 1, 2, "MousePayloadLength(12)"},
             Case{key, 47, 1, "ReservedByteNonZero(1)"},
             Case{key, 44, 4, "UnknownKeyAction(4)"},
             Case{mouse, 57, 1, "ReservedByteNonZero(1)"},
             Case{mouse, 36, 5, "UnknownPointerAction(5)"},
             Case{mouse, 1, 3, "ScrollPayloadLength(22)"},
             Case{scroll, 36, 4, "UnknownScrollAxis(4)"},
             Case{scroll, 37, 0, "UnknownScrollPhase(0)"},
             Case{scroll, 1, 5, "PenPayloadLength(18)"},
             Case{touch, 36, 5, "UnknownTouchAction(5)"},
             Case{touch, 37, 0, "TouchCountZero"},
             Case{touch, 39, 3, "ReservedByteNonZero(3)"},
             Case{touch, 37, 3, "ContactBytesMismatch { declared: 36, expected: 54 }"},
             Case{touch, 42, 2, "UnknownContactSchema(2)"},
             Case{touch, 43, 2, "ReservedByteNonZero(2)"},
             Case{touch, 79, 16, "ReservedContactFlagsNonZero(16)"},
             Case{pen, 36, 0, "UnknownPenAction(0)"},
             Case{pen, 59, 2, "InvalidEraserValue(2)"},
             Case{pen, 60, 1, "ReservedByteNonZero(1)"},
             Case{pen, 65, 1, "ReservedByteNonZero(1)"},
         }) {
        EXPECT_EQ(decode_changed(c.packet, c.at, c.value), c.expected)
            << base::debug(c.packet.kind()) << " byte " << c.at;
    }
    EXPECT_EQ(base::debug(InputEventPacket::decode(Bytes(35))), "Err(BufferTooSmall)");
}

TEST(InputEvents, TouchContactsMustFillTheBody) {
    Bytes encoded = event(TouchPayload{TouchAction::Move, {TouchContact{}}}).encode().value();
    auto resized = [&encoded](std::size_t size) {
        Bytes payload = encoded;
        payload.resize(size);
        payload[29] = static_cast<std::uint8_t>(size - 36);
        base::put_big_endian(&payload[32], base::crc32c(ByteView(payload).first(32)));
        return base::debug(InputEventPacket::decode(payload).error());
    };
    EXPECT_EQ(resized(encoded.size() + 1), "ContactBytesMismatch { declared: 18, expected: 19 }");
    EXPECT_EQ(resized(encoded.size() - 1), "ContactBytesMismatch { declared: 18, expected: 17 }");
    EXPECT_EQ(resized(43), "TouchHeaderTooShort(7)");
}

TEST(InputEvents, TouchEventsHoldUpTo255Contacts) {
    auto touch = [](std::size_t contacts) {
        return event(TouchPayload{TouchAction::Begin, std::vector<TouchContact>(contacts)});
    };
    EXPECT_EQ(InputEventPacket::decode(touch(255).encode().value()), touch(255));
    EXPECT_EQ(base::debug(touch(0).encode()), "Err(TouchCountZero)");
    EXPECT_EQ(base::debug(touch(300).encode()), "Err(TouchCountTooLarge(300))");
    EXPECT_EQ(base::debug(touch(3640).encode()), "Err(TouchCountTooLarge(3640))");
    EXPECT_EQ(base::debug(touch(3641).encode()), "Err(PayloadTooLarge(65546))");
}

}  // namespace
}  // namespace quillomar::protocol

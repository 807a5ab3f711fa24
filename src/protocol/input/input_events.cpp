#include "protocol/input/input_events.h"

#include "base/crc32c.h"
#include "base/result.h"

namespace quillomar::protocol {
namespace {

using namespace input_error;

template <typename T>
using Decoded = std::expected<T, InputPayloadError>;

constexpr std::uint8_t kSchemaVersion = 1;
constexpr std::size_t kHeaderLen = 36;
constexpr std::size_t kBodyLengthAt = 28;
constexpr std::size_t kCrcAt = 32;
constexpr std::uint16_t kMaxModifiers = 0x3F;
constexpr std::uint16_t kMaxSemanticFlags = 0x0F;
constexpr std::uint16_t kMaxButtons = 0xFF;
constexpr std::uint16_t kMaxContactFlags = 0x0F;
constexpr std::size_t kTouchHeaderLen = 8;
constexpr std::size_t kContactLen = 18;
constexpr std::uint8_t kContactSchema = 1;
/// A greater number doesn't fit into the 16-bit length field.
constexpr std::size_t kMaxContacts = (0xFFFF - kTouchHeaderLen) / kContactLen;

/// Reads an enumerator. Returns the error `Unknown` if there is none with this number.
template <typename Enum, typename Unknown>
Decoded<Enum> read_enumerator(base::ByteReader& reader) {
    const std::uint8_t number = reader.u8();
    const auto value = base::enumerator<Enum>(number);
    if (!value) return fail(Unknown{number});
    return *value;
}

Outcome<InputPayloadError> check_reserved(ByteView bytes) {
    for (std::uint8_t byte : bytes) {
        if (byte != 0) return fail(ReservedByteNonZero{byte});
    }
    return {};
}

Outcome<InputPayloadError> write(base::ByteWriter& writer, const KeyboardPayload& key) {
    writer.u32(key.hid_usage)
        .u32(key.logical_codepoint)
        .u8(static_cast<std::uint8_t>(key.action))
        .u8(key.repeated)
        .u8(key.key_extra_2)
        .u8(0);
    return {};
}

Decoded<KeyboardPayload> read_keyboard(ByteView body) {
    if (body.size() != 12) return fail(KeyboardPayloadLength{body.size()});
    TRY_DO(check_reserved(body.last(1)));
    base::ByteReader reader(body);
    KeyboardPayload key;
    key.hid_usage = reader.u32();
    key.logical_codepoint = reader.u32();
    TRY(key.action, read_enumerator<KeyEventAction, UnknownKeyAction>(reader));
    if (key.logical_codepoint != 0 && key.action != KeyEventAction::TextCommit) {
        return fail(LogicalCodepointMustBeZero{});
    }
    key.repeated = reader.u8();
    key.key_extra_2 = reader.u8();
    return key;
}

Outcome<InputPayloadError> write(base::ByteWriter& writer, const MousePayload& mouse) {
    writer.u8(static_cast<std::uint8_t>(mouse.action))
        .u16(mouse.buttons)
        .u32(mouse.x)
        .u32(mouse.y)
        .u32(mouse.spare_1)
        .u32(mouse.spare_2)
        .u16(mouse.spare_3)
        .u8(0);
    return {};
}

Decoded<MousePayload> read_mouse(ByteView body) {
    if (body.size() != 22) return fail(MousePayloadLength{body.size()});
    TRY_DO(check_reserved(body.last(1)));
    base::ByteReader reader(body);
    MousePayload mouse;
    TRY(mouse.action, read_enumerator<PointerAction, UnknownPointerAction>(reader));
    mouse.buttons = reader.u16();
    if (mouse.buttons > kMaxButtons) return fail(ReservedButtonBits{mouse.buttons});
    mouse.x = reader.u32();
    mouse.y = reader.u32();
    mouse.spare_1 = reader.u32();
    mouse.spare_2 = reader.u32();
    mouse.spare_3 = reader.u16();
    return mouse;
}

Outcome<InputPayloadError> write(base::ByteWriter& writer, const ScrollPayload& scroll) {
    writer.u8(static_cast<std::uint8_t>(scroll.axis))
        .u8(static_cast<std::uint8_t>(scroll.phase))
        .i32(scroll.delta_x)
        .i32(scroll.delta_y)
        .u32(scroll.x)
        .u32(scroll.y);
    return {};
}

Decoded<ScrollPayload> read_scroll(ByteView body) {
    if (body.size() != 18) return fail(ScrollPayloadLength{body.size()});
    base::ByteReader reader(body);
    ScrollPayload scroll;
    TRY(scroll.axis, read_enumerator<ScrollAxis, UnknownScrollAxis>(reader));
    TRY(scroll.phase, read_enumerator<ScrollPhase, UnknownScrollPhase>(reader));
    scroll.delta_x = reader.i32();
    scroll.delta_y = reader.i32();
    scroll.x = reader.u32();
    scroll.y = reader.u32();
    return scroll;
}

Outcome<InputPayloadError> write(base::ByteWriter& writer, const TouchPayload& touch) {
    std::size_t count = touch.contacts.size();
    if (count > kMaxContacts) return fail(PayloadTooLarge{kTouchHeaderLen + kContactLen * count});
    if (count == 0) return fail(TouchCountZero{});
    if (count > 0xFF) return fail(TouchCountTooLarge{count});
    writer.u8(static_cast<std::uint8_t>(touch.action))
        .u8(static_cast<std::uint8_t>(count))
        .u16(0)
        .u16(static_cast<std::uint16_t>(kContactLen * count))
        .u8(kContactSchema)
        .u8(0);
    for (const TouchContact& contact : touch.contacts) {
        writer.u16(contact.contact_id)
            .u32(contact.x)
            .u32(contact.y)
            .u32(contact.pressure)
            .u8(contact.contact_byte_1)
            .u8(contact.contact_byte_2)
            .u16(contact.contact_flags);
    }
    return {};
}

Decoded<TouchPayload> read_touch(ByteView body) {
    if (body.size() < kTouchHeaderLen) return fail(TouchHeaderTooShort{body.size()});
    base::ByteReader reader(body);
    TouchPayload touch;
    TRY(touch.action, read_enumerator<TouchAction, UnknownTouchAction>(reader));
    std::size_t count = reader.u8();
    if (count == 0) return fail(TouchCountZero{});
    TRY_DO(check_reserved(reader.take(2)));
    std::size_t contact_bytes = reader.u16();
    if (contact_bytes != kContactLen * count)
        return fail(ContactBytesMismatch{contact_bytes, kContactLen * count});
    if (std::uint8_t schema = reader.u8(); schema != kContactSchema)
        return fail(UnknownContactSchema{schema});
    TRY_DO(check_reserved(reader.take(1)));
    if (contact_bytes != reader.remaining())
        return fail(ContactBytesMismatch{contact_bytes, reader.remaining()});
    touch.contacts.resize(count);
    for (TouchContact& contact : touch.contacts) {
        contact.contact_id = reader.u16();
        contact.x = reader.u32();
        contact.y = reader.u32();
        contact.pressure = reader.u32();
        contact.contact_byte_1 = reader.u8();
        contact.contact_byte_2 = reader.u8();
        contact.contact_flags = reader.u16();
        if (contact.contact_flags > kMaxContactFlags) {
            return fail(ReservedContactFlagsNonZero{contact.contact_flags});
        }
    }
    return touch;
}

Outcome<InputPayloadError> write(base::ByteWriter& writer, const PenPayload& pen) {
    writer.u8(static_cast<std::uint8_t>(pen.action))
        .u16(pen.pen_id)
        .u32(pen.x)
        .u32(pen.y)
        .u32(pen.pressure)
        .u16(pen.pen_scalar_2)
        .u16(pen.pen_scalar_3)
        .u16(pen.pen_scalar_4)
        .u16(pen.buttons)
        .u8(pen.eraser)
        .u32(0)
        .u16(0);
    return {};
}

Decoded<PenPayload> read_pen(ByteView body) {
    if (body.size() != 30) return fail(PenPayloadLength{body.size()});
    base::ByteReader reader(body);
    PenPayload pen;
    TRY(pen.action, read_enumerator<PenAction, UnknownPenAction>(reader));
    pen.pen_id = reader.u16();
    pen.x = reader.u32();
    pen.y = reader.u32();
    pen.pressure = reader.u32();
    pen.pen_scalar_2 = reader.u16();
    pen.pen_scalar_3 = reader.u16();
    pen.pen_scalar_4 = reader.u16();
    pen.buttons = reader.u16();
    std::uint8_t eraser = reader.u8();
    if (eraser > 1) return fail(InvalidEraserValue{eraser});
    pen.eraser = eraser == 1;
    TRY_DO(check_reserved(reader.rest()));
    return pen;
}

Decoded<decltype(InputEventPacket::body)> read_body(EventKind kind, ByteView body) {
    switch (kind) {
        case EventKind::Keyboard: return read_keyboard(body);
        case EventKind::Mouse: return read_mouse(body);
        case EventKind::Scroll: return read_scroll(body);
        case EventKind::Touch: return read_touch(body);
        case EventKind::Pen: break;
    }
    return read_pen(body);
}

}  // namespace

std::expected<Bytes, InputPayloadError> InputEventPacket::encode() const {
    Bytes out;
    out.reserve(kHeaderLen + 30);
    base::ByteWriter writer(out);
    writer.u8(kSchemaVersion)
        .u8(static_cast<std::uint8_t>(kind()))
        .u64(event_id)
        .u64(client_time_us)
        .u32(extra_1)
        .u32(extra_2)
        .u16(modifiers)
        .u16(0)
        .u16(semantic_flags)
        .u32(0);
    TRY_DO(std::visit([&writer](const auto& payload) { return write(writer, payload); }, body));
    base::put_big_endian(&out[kBodyLengthAt], static_cast<std::uint16_t>(out.size() - kHeaderLen));
    base::put_big_endian(&out[kCrcAt], base::crc32c(ByteView(out).first(kCrcAt)));
    return out;
}

std::expected<InputEventPacket, InputPayloadError> InputEventPacket::decode(ByteView payload) {
    if (payload.size() < kHeaderLen) return fail(BufferTooSmall{});
    std::uint32_t computed = base::crc32c(payload.first(kCrcAt));
    std::uint32_t declared = base::ByteReader(payload.subspan(kCrcAt)).u32();
    if (computed != declared) return fail(BadCrc{computed, declared});

    base::ByteReader reader(payload);
    if (std::uint8_t version = reader.u8(); version != kSchemaVersion)
        return fail(InvalidSchemaVersion{version});
    TRY(EventKind kind, read_enumerator<EventKind, UnknownEventKind>(reader));
    InputEventPacket event;
    event.event_id = reader.u64();
    event.client_time_us = reader.u64();
    event.extra_1 = reader.u32();
    event.extra_2 = reader.u32();
    event.modifiers = reader.u16();
    std::size_t body_length = reader.u16();
    event.semantic_flags = reader.u16();
    if (event.modifiers > kMaxModifiers) return fail(ReservedModifiersNonZero{event.modifiers});
    if (event.semantic_flags > kMaxSemanticFlags)
        return fail(ReservedSemanticFlagsNonZero{event.semantic_flags});
    ByteView body = payload.subspan(kHeaderLen);
    if (body_length != body.size()) return fail(PayloadBytesMismatch{body_length, body.size()});
    TRY(event.body, read_body(kind, body));
    return event;
}

}  // namespace quillomar::protocol

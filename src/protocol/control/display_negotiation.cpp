#include "protocol/control/display_negotiation.h"

#include <algorithm>

#include "base/result.h"

namespace quillomar::protocol {
namespace {

using namespace display_negotiation_error;

constexpr std::uint8_t kKind = 1;
constexpr std::size_t kEnvelopeLen = 4;
constexpr std::size_t kHintLenWithoutMonitor = 33;
constexpr std::size_t kMaxMonitorIdLen = 32;
constexpr std::size_t kAckLen = 33;
constexpr std::size_t kAckLenWithRect = 49;
constexpr std::size_t kSizeChangedLen = 24;
constexpr std::uint32_t kMaxSide = 16384;

/// Names of the first bytes of a message in errors.
struct EnvelopeNames {
    std::string_view envelope;
    std::string_view kind;
};

/// Checks the four bytes at the beginning of every message in this file. Returns a reader for the body.
std::expected<base::ByteReader, DisplayNegotiationError> open_envelope(ByteView payload,
                                                                       EnvelopeNames names) {
    if (payload.size() < kEnvelopeLen) return fail(Truncated{names.envelope, kEnvelopeLen, payload.size()});
    base::ByteReader reader(payload);
    if (reader.u8() != kKind) return fail(InvalidField{names.kind, "expected 1"});
    if (std::uint8_t reserved = reader.u8(); reserved != 0) return fail(BadReserved{reserved});
    std::uint16_t declared = reader.u16();
    if (declared != reader.remaining()) return fail(LengthMismatch{declared, reader.remaining()});
    return reader;
}

base::ByteWriter write_envelope(Bytes& out, std::size_t body_len) {
    out.reserve(kEnvelopeLen + body_len);
    return base::ByteWriter(out).u8(kKind).u8(0).u16(static_cast<std::uint16_t>(body_len));
}

Outcome<DisplayNegotiationError> check_side(std::string_view field, std::uint32_t value) {
    if (value < 1 || value > kMaxSide) return fail(InvalidField{field, "must be 1..=16384"});
    return {};
}

bool is_scaled(std::uint32_t physical, std::uint32_t logical, std::uint16_t scale_x1000) {
    std::int64_t exact = std::int64_t{logical} * scale_x1000 / 1000;
    return physical >= exact - 1 && physical <= exact + 1;
}

Outcome<DisplayNegotiationError> check_hint(const HintBody& hint) {
    TRY_DO(check_side("logical_width", hint.logical_width));
    TRY_DO(check_side("logical_height", hint.logical_height));
    if (hint.dpi_scale_x1000 < 500 || hint.dpi_scale_x1000 > 4000) {
        return fail(InvalidField{"dpi_scale_x1000", "must be 500..=4000"});
    }
    if (hint.refresh_hz < 1 || hint.refresh_hz > 240)
        return fail(InvalidField{"refresh_hz", "must be 1..=240"});
    if (std::size_t length = hint.monitor_id.size(); length > kMaxMonitorIdLen) {
        return fail(FieldTooLong{"monitor_id",
                                 static_cast<std::uint16_t>(std::min<std::size_t>(length, 0xFFFF)),
                                 kMaxMonitorIdLen});
    }
    if (!is_scaled(hint.physical_width, hint.logical_width, hint.dpi_scale_x1000) ||
        !is_scaled(hint.physical_height, hint.logical_height, hint.dpi_scale_x1000)) {
        return fail(InvalidField{"physical_*", "must equal logical * dpi_scale / 1000 ± 1"});
    }
    return {};
}

}  // namespace

std::expected<HintBody, DisplayNegotiationError> HintBody::decode(ByteView payload) {
    TRY(base::ByteReader reader, open_envelope(payload, {"hint_envelope", "hint.kind"}));
    std::size_t body_len = reader.remaining();
    if (body_len < kHintLenWithoutMonitor) {
        return fail(Truncated{"hint_body", kHintLenWithoutMonitor, body_len});
    }
    HintBody hint;
    hint.hint_id = reader.u32();
    hint.logical_width = reader.u32();
    hint.logical_height = reader.u32();
    hint.physical_width = reader.u32();
    hint.physical_height = reader.u32();
    hint.dpi_scale_x1000 = reader.u16();
    reader.u16();
    hint.refresh_hz = reader.u16();
    hint.color_depth = reader.u8();
    reader.u8();
    std::size_t monitor_id_len = reader.u8();
    std::size_t expected_len = kHintLenWithoutMonitor + monitor_id_len;
    if (body_len < expected_len) return fail(Truncated{"monitor_id", expected_len, body_len});
    if (body_len > expected_len) return fail(TrailingBytes{body_len - expected_len});
    hint.monitor_id = text_of(reader.take(monitor_id_len));
    const auto reason = base::enumerator<DisplayHintReason>(reader.u8());
    TRY_DO(check_hint(hint));
    if (!reason) return fail(InvalidField{"reason", "unknown display-hint reason"});
    hint.reason = *reason;
    return hint;
}

std::expected<Bytes, DisplayNegotiationError> HintBody::encode() const {
    TRY_DO(check_hint(*this));
    Bytes out;
    write_envelope(out, kHintLenWithoutMonitor + monitor_id.size())
        .u32(hint_id)
        .u32(logical_width)
        .u32(logical_height)
        .u32(physical_width)
        .u32(physical_height)
        .u16(dpi_scale_x1000)
        .u16(0)
        .u16(refresh_hz)
        .u8(color_depth)
        .u8(0)
        .u8(static_cast<std::uint8_t>(monitor_id.size()))
        .text(monitor_id)
        .u8(static_cast<std::uint8_t>(reason))
        .u16(0)
        .u8(0);
    return out;
}

std::expected<AckBody, DisplayNegotiationError> AckBody::decode(ByteView payload) {
    TRY(base::ByteReader reader, open_envelope(payload, {"ack_envelope", "ack.kind"}));
    std::size_t body_len = reader.remaining();
    if (body_len != kAckLen && body_len != kAckLenWithRect) {
        return fail(Truncated{"ack_body", kAckLen, body_len});
    }
    AckBody ack;
    ack.hint_id = reader.u32();
    ack.width = reader.u32();
    ack.height = reader.u32();
    ack.physical_width = reader.u32();
    ack.physical_height = reader.u32();
    ack.dpi_scale_x1000 = reader.u16();
    ack.refresh_hz = reader.u16();
    const auto result = base::enumerator<AckResult>(reader.u8());
    if (!result) return fail(InvalidField{"result_code", "unknown result discriminator"});
    ack.result_code = *result;
    ack.extra = reader.u64();
    if (body_len == kAckLenWithRect) {
        DisplayRect& rect = ack.rect.emplace();
        rect.x = reader.u32();
        rect.y = reader.u32();
        rect.width = reader.u32();
        rect.height = reader.u32();
    }
    return ack;
}

Bytes AckBody::encode() const {
    Bytes out;
    base::ByteWriter writer = write_envelope(out, rect ? kAckLenWithRect : kAckLen);
    writer.u32(hint_id)
        .u32(width)
        .u32(height)
        .u32(physical_width)
        .u32(physical_height)
        .u16(dpi_scale_x1000)
        .u16(refresh_hz)
        .u8(static_cast<std::uint8_t>(result_code))
        .u64(extra);
    if (rect) writer.u32(rect->x).u32(rect->y).u32(rect->width).u32(rect->height);
    return out;
}

DisplayNegotiation display_negotiation_from_ack(const AckBody& ack) {
    DisplayRect whole{0, 0, std::max(1u, ack.width), std::max(1u, ack.height)};
    return {std::string(base::enumerator_name(ack.result_code)), ack.rect.value_or(whole), ack.width,
            ack.height};
}

std::string_view display_size_reason_name(DisplaySizeReason reason) {
    switch (reason) {
        case DisplaySizeReason::DisplayHint: return "display_hint";
        case DisplaySizeReason::VideoOptions: return "video_options";
        case DisplaySizeReason::CoalescedResize: return "coalesced_resize";
        case DisplaySizeReason::HostDisplayChanged: return "host_display_changed";
        case DisplaySizeReason::OsResolutionChange: break;
    }
    return "os_resolution_change";
}

std::expected<DisplaySizeChangedBody, DisplayNegotiationError> DisplaySizeChangedBody::decode(
    ByteView payload) {
    TRY(base::ByteReader reader,
        open_envelope(payload, {"display_size_changed_envelope", "display_size_changed.kind"}));
    if (reader.remaining() != kSizeChangedLen) {
        return fail(Truncated{"display_size_changed_body", kSizeChangedLen, reader.remaining()});
    }
    DisplaySizeChangedBody body;
    body.change_id = reader.u32();
    body.width = reader.u32();
    body.height = reader.u32();
    body.change_flags = reader.u8();
    const auto reason = base::enumerator<DisplaySizeReason>(reader.u8());
    if (!reason) return fail(InvalidField{"reason", "unknown display-size reason"});
    body.reason = *reason;
    TRY_DO(check_side("width", body.width));
    TRY_DO(check_side("height", body.height));
    body.change_extra = reader.u16();
    body.time_us = reader.u64();
    return body;
}

std::expected<Bytes, DisplayNegotiationError> DisplaySizeChangedBody::encode() const {
    TRY_DO(check_side("width", width));
    TRY_DO(check_side("height", height));
    Bytes out;
    write_envelope(out, kSizeChangedLen)
        .u32(change_id)
        .u32(width)
        .u32(height)
        .u8(change_flags)
        .u8(static_cast<std::uint8_t>(reason))
        .u16(change_extra)
        .u64(time_us);
    return out;
}

}  // namespace quillomar::protocol

#include "protocol/control/display_resolution.h"

#include <fmt/format.h>

#include <algorithm>
#include <limits>

namespace quillomar::protocol {
namespace {

using Mode = SupportedResolutionsBody::Mode;
using PixelSize = SupportedResolutionsBody::PixelSize;
using Pixels = SupportedResolutionsBody::Pixels;

constexpr std::size_t kModeLen = 7;
constexpr std::size_t kBodyLenWithoutModes = 11;
constexpr std::size_t kTrailerHeaderLen = 3;
constexpr std::uint8_t kPixelRecord = 1;
constexpr std::size_t kMaxU16 = std::numeric_limits<std::uint16_t>::max();

template <typename... Args>
auto refuse(fmt::format_string<Args...> text, Args&&... args) {
    return fail(protocol_error::ControlDisplayResolution{fmt::format(text, std::forward<Args>(args)...)});
}

std::size_t pixel_record_len(std::size_t modes) { return 8 + 4 * modes; }

template <typename Size>
bool is_empty(const Size& size) {
    return size.width == 0 || size.height == 0;
}

std::expected<Pixels, ProtocolError> read_pixels(base::ByteReader reader, std::size_t modes) {
    std::size_t expected = pixel_record_len(modes);
    if (reader.remaining() != expected) {
        return refuse("pixel record length mismatch: expected {}, got {}", expected, reader.remaining());
    }
    Pixels pixels;
    pixels.current.width = reader.u16();
    pixels.current.height = reader.u16();
    std::uint8_t current_hidpi = reader.u8();
    if (current_hidpi > 1) return refuse("invalid current hidpi flag");
    std::uint8_t original_hidpi = reader.u8();
    if (original_hidpi > 1) return refuse("invalid original hidpi flag");
    pixels.current_hidpi = current_hidpi == 1;
    pixels.original_hidpi = original_hidpi == 1;
    pixels.display_request_seq = reader.u16();
    pixels.modes.resize(modes);
    for (PixelSize& size : pixels.modes) {
        size.width = reader.u16();
        size.height = reader.u16();
    }
    return pixels;
}

/// Reads the records after the fixed fields. Skips records of unknown types.
std::expected<std::optional<Pixels>, ProtocolError> read_trailer(base::ByteReader& reader,
                                                                 std::size_t modes) {
    std::optional<Pixels> pixels;
    while (reader.remaining() > 0) {
        if (reader.remaining() < kTrailerHeaderLen) {
            return refuse("truncated trailer record header: {} byte(s)", reader.remaining());
        }
        std::uint8_t type = reader.u8();
        std::size_t length = reader.u16();
        if (length > reader.remaining()) return refuse("trailer record {} overruns the body", type);
        ByteView record = reader.take(length);
        if (type != kPixelRecord) continue;
        if (pixels) return refuse("repeated pixel record");
        TRY(pixels, read_pixels(base::ByteReader(record), modes));
    }
    return pixels;
}

}  // namespace

std::expected<SetDisplayResolutionBody, ProtocolError> SetDisplayResolutionBody::make(
    std::uint8_t display_index, std::uint16_t width, std::uint16_t height, std::uint8_t flags,
    bool prefer_hidpi) {
    if (prefer_hidpi) flags |= kPreferHidpi;
    SetDisplayResolutionBody body{display_index, width, height, flags, 0};
    if (!body.reset() && is_empty(body))
        return refuse("width/height must be non-zero unless reset flag is set");
    return body;
}

std::expected<SetDisplayResolutionBody, ProtocolError> SetDisplayResolutionBody::decode(ByteView payload) {
    if (payload.size() != 6 && payload.size() != 8) {
        return refuse("invalid set-display-resolution body length: {}", payload.size());
    }
    base::ByteReader reader(payload);
    std::uint8_t display_index = reader.u8();
    std::uint16_t width = reader.u16();
    std::uint16_t height = reader.u16();
    std::uint8_t flags = reader.u8();
    bool has_request = reader.remaining() > 0;
    std::uint16_t request = has_request ? reader.u16() : 0;
    if (has_request && request == 0) return refuse("set-display-resolution request id must be non-zero");
    if (flags > (kReset | kPreferHidpi)) return refuse("unknown set-display-resolution flags: {:#x}", flags);
    TRY(SetDisplayResolutionBody body, make(display_index, width, height, flags, false));
    body.display_request_seq = request;
    return body;
}

Bytes SetDisplayResolutionBody::encode() const {
    Bytes out;
    base::ByteWriter writer(out);
    writer.u8(display_index).u16(width).u16(height).u8(flags);
    if (display_request_seq != 0) writer.u16(display_request_seq);
    return out;
}

Outcome<ProtocolError> SupportedResolutionsBody::validate() const {
    if (modes.empty()) return refuse("supported-resolutions modes must not be empty");
    if (std::any_of(modes.begin(), modes.end(), is_empty<Mode>)) {
        return refuse("supported mode dimensions must be non-zero");
    }
    if (pixels && pixels->modes.size() != modes.size()) {
        return refuse("supported-resolutions trailer must describe every mode");
    }
    if (pixels && (is_empty(pixels->current) ||
                   std::any_of(pixels->modes.begin(), pixels->modes.end(), is_empty<PixelSize>))) {
        return refuse("supported-resolutions pixel dimensions must be non-zero");
    }
    if (original_width == 0 || original_height == 0 || current_width == 0 || current_height == 0) {
        return refuse("original/current dimensions must be non-zero");
    }
    return {};
}

std::expected<SupportedResolutionsBody, ProtocolError> SupportedResolutionsBody::decode(ByteView payload) {
    if (payload.size() < kBodyLenWithoutModes) {
        return refuse("supported-resolutions body too short: {}", payload.size());
    }
    base::ByteReader reader(payload);
    SupportedResolutionsBody body;
    body.display_index = reader.u8();
    std::size_t count = reader.u16();
    std::size_t expected = kBodyLenWithoutModes + kModeLen * count;
    if (payload.size() < expected) {
        return refuse("supported-resolutions length mismatch: expected {}, got {}", expected, payload.size());
    }
    body.modes.resize(count);
    for (Mode& mode : body.modes) {
        mode.width = reader.u16();
        mode.height = reader.u16();
        mode.refresh_hz = reader.u16();
        std::uint8_t hidpi = reader.u8();
        if (hidpi > 1) return refuse("invalid hidpi flag");
        mode.hidpi = hidpi == 1;
    }
    body.original_width = reader.u16();
    body.original_height = reader.u16();
    body.current_width = reader.u16();
    body.current_height = reader.u16();
    TRY(body.pixels, read_trailer(reader, count));
    TRY_DO(body.validate());
    return body;
}

std::expected<Bytes, ProtocolError> SupportedResolutionsBody::encode() const {
    TRY_DO(validate());
    if (modes.size() > kMaxU16) return refuse("too many supported modes");
    if (pixels && pixel_record_len(modes.size()) > kMaxU16) return refuse("pixel record too long");

    Bytes out;
    base::ByteWriter writer(out);
    writer.u8(display_index).u16(static_cast<std::uint16_t>(modes.size()));
    for (const Mode& mode : modes)
        writer.u16(mode.width).u16(mode.height).u16(mode.refresh_hz).u8(mode.hidpi);
    writer.u16(original_width).u16(original_height).u16(current_width).u16(current_height);
    if (!pixels) return out;
    writer.u8(kPixelRecord).u16(static_cast<std::uint16_t>(pixel_record_len(modes.size())));
    writer.u16(pixels->current.width).u16(pixels->current.height);
    writer.u8(pixels->current_hidpi).u8(pixels->original_hidpi).u16(pixels->display_request_seq);
    for (const PixelSize& size : pixels->modes) writer.u16(size.width).u16(size.height);
    return out;
}

}  // namespace quillomar::protocol

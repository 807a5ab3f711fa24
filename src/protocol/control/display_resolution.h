#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <vector>

#include "base/bytes.h"
#include "base/result.h"
#include "protocol/error.h"

namespace quillomar::protocol {

/// The controller's request to change the mode of a display of the host.
struct SetDisplayResolutionBody {
    static constexpr std::uint8_t kReset = 0x01;  ///< restores the display's original mode
    static constexpr std::uint8_t kPreferHidpi = 0x02;

    std::uint8_t display_index = 0;
    std::uint16_t width = 0;
    std::uint16_t height = 0;
    std::uint8_t flags = 0;
    std::uint16_t display_request_seq = 0;  ///< repeated in the answer; 0: none

    bool reset() const { return (flags & kReset) != 0; }
    bool prefer_hidpi() const { return (flags & kPreferHidpi) != 0; }

    /// Checks the size. The caller sets the request's number.
    static std::expected<SetDisplayResolutionBody, ProtocolError> make(std::uint8_t display_index,
                                                                       std::uint16_t width,
                                                                       std::uint16_t height,
                                                                       std::uint8_t flags, bool prefer_hidpi);

    static std::expected<SetDisplayResolutionBody, ProtocolError> decode(ByteView payload);
    Bytes encode() const;
    DEBUG_FIELDS(SetDisplayResolutionBody, display_index, width, height, flags, display_request_seq)
};

/// The available modes of a display of the host, and the current one.
struct SupportedResolutionsBody {
    struct Mode {
        std::uint16_t width = 0;
        std::uint16_t height = 0;
        std::uint16_t refresh_hz = 0;  ///< 0: unknown
        bool hidpi = false;
        DEBUG_FIELDS(Mode, width, height, refresh_hz, hidpi)
    };
    struct PixelSize {
        std::uint16_t width = 0;
        std::uint16_t height = 0;
        DEBUG_FIELDS(PixelSize, width, height)
    };
    /// An addition that distinguishes points from pixels.
    struct Pixels {
        PixelSize current;
        bool current_hidpi = false;
        bool original_hidpi = false;
        std::uint16_t display_request_seq = 0;  ///< number of the answered request; 0: none
        std::vector<PixelSize> modes;           ///< one per mode
        DEBUG_FIELDS(Pixels, current, current_hidpi, original_hidpi, display_request_seq, modes)
    };

    std::uint8_t display_index = 0;
    std::vector<Mode> modes;
    std::uint16_t original_width = 0;
    std::uint16_t original_height = 0;
    std::uint16_t current_width = 0;
    std::uint16_t current_height = 0;
    std::optional<Pixels> pixels;

    Outcome<ProtocolError> validate() const;

    static std::expected<SupportedResolutionsBody, ProtocolError> decode(ByteView payload);
    std::expected<Bytes, ProtocolError> encode() const;
    DEBUG_FIELDS(SupportedResolutionsBody, display_index, modes, original_width, original_height,
                 current_width, current_height, pixels)
};

}  // namespace quillomar::protocol

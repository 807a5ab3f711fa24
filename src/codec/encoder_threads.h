#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace quillomar::codec {

/// How many threads an encoder works with: QUILLOMAR_VP9_ENCODER_THREADS, else half the processors.
std::uint32_t encoder_threads();
/// The same rule for a given setting and count of processors, 0 when that is unknown.
std::uint32_t encoder_threads(std::optional<std::string_view> setting, std::uint32_t processors);

}  // namespace quillomar::codec

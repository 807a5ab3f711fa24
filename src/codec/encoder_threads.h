#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace quillomar::codec {

/// Returns the number of threads per encoder: QUILLOMAR_VP9_ENCODER_THREADS, or half the number of
/// processors.
std::uint32_t encoder_threads();
/// Like encoder_threads(), but for the given setting and number of processors (0 if unknown).
std::uint32_t encoder_threads(std::optional<std::string_view> setting, std::uint32_t processors);

}  // namespace quillomar::codec

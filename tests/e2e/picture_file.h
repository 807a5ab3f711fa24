#pragma once

#include <cstdint>
#include <filesystem>

#include "base/bytes.h"

namespace quillomar::e2e {

/// Rows from top to bottom: B, G, R and a byte that doesn't count.
struct Picture {
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    Bytes bgra;
};

/// Lays R, G, B (already multiplied by A), A over the picture; what lies outside is cut off.
void lay_over(Picture& picture, std::int64_t left, std::int64_t top, std::uint32_t width, ByteView rgba);

/// PNG files. False when the file can't be written or read.
bool write_png(const std::filesystem::path& file, Picture picture);
bool read_png(const std::filesystem::path& file, Picture& picture);

}  // namespace quillomar::e2e

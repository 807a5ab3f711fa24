#pragma once

#include <cstdint>
#include <filesystem>

#include "base/bytes.h"

namespace quillomar::e2e {

/// Pixels are stored in rows from top to bottom, as B, G, R and an unused byte.
struct Picture {
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    Bytes bgra;
};

/// Draws an image over the picture. Its pixels are R, G, B, A with premultiplied alpha. Parts outside the
/// picture are cut off.
void draw_image(Picture& picture, std::int64_t left, std::int64_t top, std::uint32_t width, ByteView rgba);

/// These functions return false if the PNG file can't be written or read.
bool write_png(const std::filesystem::path& file, Picture picture);
bool read_png(const std::filesystem::path& file, Picture& picture);

}  // namespace quillomar::e2e

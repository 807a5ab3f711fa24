#pragma once

#include <filesystem>

#include "base/bytes.h"
#include "client/live/decode_job.h"

namespace quillomar::e2e {

/// Rows from top to bottom: B, G, R and a byte that doesn't count.
struct Picture {
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    Bytes bgra;
};

/// What the person at the controller sees: the picture with the host's pointer in its place.
Picture picture_with_pointer(const client::VideoFrame& frame);

/// PNG files. False when the file can't be written or read.
bool write_png(const std::filesystem::path& file, Picture picture);
bool read_png(const std::filesystem::path& file, Picture& picture);

}  // namespace quillomar::e2e

#pragma once

#include <cstdint>
#include <memory>

#include "base/bytes.h"

namespace quillomar::platform {

/// A picture that several parts hold at a time; its pixels never change.
struct PixelBuffer {
    std::shared_ptr<const Bytes> bgra;  ///< B, G, R, A; rows from top to bottom without gaps
    std::uint32_t width = 0;
    std::uint32_t height = 0;
};

}  // namespace quillomar::platform

/// The app shell shows pictures in textures of the user interface. It exports this function, and the client
/// library finds it by name in its own process.
extern "C" {

enum VideoTextureStatus : std::int32_t {
    kTexturePresented = 0,
    kTextureUnknown = 1,
    kTextureWithoutPicture = 2,
    kTexturePictureUnfit = 3,
};

/// Makes a picture the texture's newest, from any thread. The shell keeps a copy of the buffer, which shares
/// its pixels.
std::int32_t zq_vtex_present(std::int64_t texture_id, const quillomar::platform::PixelBuffer* picture);

}  // extern "C"

#pragma once

#include <cstdint>

#include "platform/pixel_buffer.h"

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

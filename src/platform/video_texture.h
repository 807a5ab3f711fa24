#pragma once

#include <cstdint>

#include "platform/pixel_buffer.h"

/// Sends video frames from the client library to the app, which shows them as textures. The app exports this
/// function, and the client library finds it by name in its own process.
extern "C" {

enum VideoTextureStatus : std::int32_t {
    kTexturePresented = 0,
    kTextureUnknown = 1,
    kTextureNullPicture = 2,
    kTextureInvalidPicture = 3,
};

/// Shows a picture in the texture. Thread-safe. The app keeps a copy of the buffer, which shares its pixels.
std::int32_t zq_vtex_present(std::int64_t texture_id, const quillomar::platform::PixelBuffer* picture);

}  // extern "C"

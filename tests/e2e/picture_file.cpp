#include "picture_file.h"

#include <png.h>

#include <algorithm>

namespace quillomar::e2e {

void draw_image(Picture& picture, std::int64_t left, std::int64_t top, std::uint32_t width, ByteView rgba) {
    for (std::size_t i = 0; i < rgba.size() / 4; ++i) {
        const std::int64_t x = left + static_cast<std::int64_t>(i % width);
        const std::int64_t y = top + static_cast<std::int64_t>(i / width);
        if (x < 0 || x >= picture.width || y < 0 || y >= picture.height) continue;
        const std::uint8_t* over = &rgba[4 * i];
        std::uint8_t* pixel = &picture.bgra[4 * static_cast<std::size_t>(y * picture.width + x)];
        for (int colour = 0; colour < 3; ++colour) {
            const int behind = pixel[colour] * (255 - over[3]) / 255;
            pixel[colour] = static_cast<std::uint8_t>(std::min(255, over[2 - colour] + behind));
        }
    }
}

bool write_png(const std::filesystem::path& file, Picture picture) {
    for (std::size_t i = 3; i < picture.bgra.size(); i += 4) picture.bgra[i] = 255;
    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    image.width = picture.width;
    image.height = picture.height;
    image.format = PNG_FORMAT_BGRA;
    return png_image_write_to_file(&image, file.c_str(), 0, picture.bgra.data(), 0, nullptr) != 0;
}

bool read_png(const std::filesystem::path& file, Picture& picture) {
    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    if (png_image_begin_read_from_file(&image, file.c_str()) == 0) return false;
    image.format = PNG_FORMAT_BGRA;
    picture = {image.width, image.height, Bytes(PNG_IMAGE_SIZE(image))};
    return png_image_finish_read(&image, nullptr, picture.bgra.data(), 0, nullptr) != 0;
}

}  // namespace quillomar::e2e

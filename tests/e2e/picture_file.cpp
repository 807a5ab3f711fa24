#include "picture_file.h"

#include <png.h>

#include <algorithm>

namespace quillomar::e2e {

Picture picture_with_pointer(const client::VideoFrame& frame) {
    Picture picture{frame.picture.width, frame.picture.height, *frame.picture.bgra};
    const auto& shape = frame.context.cursor_shape;
    const auto& position = frame.context.cursor_position;
    if (!shape || !position) return picture;

    for (std::int64_t row = 0; row < shape->height; ++row) {
        const std::int64_t y = std::int64_t{position->y} - shape->hotspot_y + row;
        if (y < 0 || y >= picture.height) continue;
        for (std::int64_t column = 0; column < shape->width; ++column) {
            const std::int64_t x = std::int64_t{position->x} - shape->hotspot_x + column;
            if (x < 0 || x >= picture.width) continue;
            const std::uint8_t* rgba = shape->rgba.data() + 4 * (row * shape->width + column);
            std::uint8_t* bgra = picture.bgra.data() + 4 * (y * picture.width + x);
            for (int i = 0; i < 3; ++i) {
                const int behind = bgra[i] * (255 - rgba[3]) / 255;
                bgra[i] = static_cast<std::uint8_t>(std::min(255, rgba[2 - i] + behind));
            }
        }
    }
    return picture;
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

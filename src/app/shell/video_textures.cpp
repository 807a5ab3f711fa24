#include "app/shell/video_textures.h"

#include <map>
#include <utility>

#include "base/guarded.h"
#include "base/make_leaked.h"

namespace quillomar::shell {
namespace {

using platform::PixelBuffer;

struct Texture {
    std::function<void()> notify;
    PixelBuffer newest = {};
    bool notified = false;
};
struct Textures {
    std::map<std::int64_t, Texture> by_id;
    std::int64_t last_id = 0;
};
auto& textures = base::make_leaked<base::Guarded<Textures>>();

std::int32_t present(std::int64_t id, PixelBuffer picture) {
    // Afterwards, `picture` contains the previous frame, which is freed outside the lock.
    return textures.change([&](Textures& all) -> std::int32_t {
        const auto found = all.by_id.find(id);
        if (found == all.by_id.end()) return kTextureUnknown;
        Texture& texture = found->second;
        std::swap(texture.newest, picture);
        if (!std::exchange(texture.notified, true)) texture.notify();
        return kTexturePresented;
    });
}

}  // namespace

std::int64_t create_texture(std::function<void()> notify) {
    return textures.change([&](Textures& all) {
        all.by_id.emplace(++all.last_id, Texture{.notify = std::move(notify)});
        return all.last_id;
    });
}

void dispose_texture(std::int64_t id) {
    textures.change([id](Textures& all) { return all.by_id.extract(id); });
}

PixelBuffer take_newest(std::int64_t id) {
    return textures.change([id](Textures& all) {
        const auto found = all.by_id.find(id);
        if (found == all.by_id.end()) return PixelBuffer();
        found->second.notified = false;
        return found->second.newest;
    });
}

}  // namespace quillomar::shell

std::int32_t zq_vtex_present(std::int64_t texture_id, const quillomar::platform::PixelBuffer* picture) {
    if (!picture) return kTextureNullPicture;
    const bool fits =
        picture->bgra && picture->bgra->size() == std::size_t{4} * picture->width * picture->height;
    return fits ? quillomar::shell::present(texture_id, *picture) : kTextureInvalidPicture;
}

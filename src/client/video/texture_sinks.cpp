#include "client/video/texture_sinks.h"

#include <dlfcn.h>
#include <fmt/format.h>

#include "base/make_leaked.h"

namespace quillomar::client {

TextureSinks& TextureSinks::instance() {
    static auto& sinks =
        base::make_leaked<TextureSinks>(reinterpret_cast<Present*>(::dlsym(RTLD_DEFAULT, "zq_vtex_present")));
    return sinks;
}

Outcome<std::string> TextureSinks::attach_while_open(std::int64_t session_id, std::int64_t texture_id,
                                                     const std::function<bool()>& is_open) {
    if (!is_open()) return fail("invalid session");
    if (!present_) return fail("zq_vtex_present is not in this app (texture bridge missing)");
    {
        std::lock_guard lock(sinks_lock_);
        sinks_.insert_or_assign(session_id, Sink{texture_id, ""});
    }
    if (is_open()) return {};
    detach(session_id);
    return fail("invalid session (closed while attaching)");
}

bool TextureSinks::detach(std::int64_t session_id) {
    std::lock_guard lock(sinks_lock_);
    return sinks_.erase(session_id) > 0;
}

std::expected<bool, std::string> TextureSinks::present(std::int64_t session_id,
                                                       const platform::PixelBuffer& frame) {
    // The lock is held while presenting, because the texture may be destroyed as soon as detach() has
    // returned.
    std::lock_guard lock(sinks_lock_);
    const auto found = sinks_.find(session_id);
    if (found == sinks_.end()) return false;
    Sink& sink = found->second;
    if (sink.failure.empty()) {
        const std::int32_t status = present_(sink.texture_id, &frame);
        if (status == kTexturePresented) return true;
        sink.failure = fmt::format("texture present refused (status {})", status);
    }
    return fail(sink.failure);
}

}  // namespace quillomar::client

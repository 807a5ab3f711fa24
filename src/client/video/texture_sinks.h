#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <string>

#include "base/result.h"
#include "platform/video_texture.h"

namespace quillomar::client {

/// Knows which texture of the user interface shows which session. Thread-safe.
class TextureSinks {
 public:
    using Present = decltype(zq_vtex_present);

    /// Uses the function of the app's shell, if it exists in this process.
    static TextureSinks& instance();
    explicit TextureSinks(Present* present_function) : present_(present_function) {}

    /// Shows a session in a texture, instead of its previous texture. `is_open` returns whether the session
    /// still exists. Errors are messages for the user interface.
    Outcome<std::string> attach_while_open(std::int64_t session_id, std::int64_t texture_id,
                                           const std::function<bool()>& is_open);
    /// Returns false if the session had no texture.
    bool detach(std::int64_t session_id);

    /// Shows a frame. Returns false if the session has no texture. After an error, the texture gets no more
    /// frames until it is attached again, and each call returns the same error.
    std::expected<bool, std::string> present(std::int64_t session_id, const platform::PixelBuffer& frame);

 private:
    struct Sink {
        std::int64_t texture_id;
        std::string failure;  ///< empty if there was no error
    };

    Present* const present_;
    std::mutex sinks_lock_;
    std::map<std::int64_t, Sink> sinks_;  ///< by session
};

}  // namespace quillomar::client

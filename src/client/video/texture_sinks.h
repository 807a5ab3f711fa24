#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <string>

#include "base/result.h"
#include "platform/video_texture.h"

namespace quillomar::client {

/// Which textures of the user interface show which sessions.
class TextureSinks {
 public:
    using Present = decltype(zq_vtex_present);

    /// With the function of the app's shell, if there is one in this process.
    static TextureSinks& of_process();
    explicit TextureSinks(Present* shells) : present_(shells) {}

    /// Shows a session in a texture from now on, in place of an earlier one. `is_open` tells whether the
    /// session is still there; the error is for the user interface.
    Outcome<std::string> attach_while_open(std::int64_t session_id, std::int64_t texture_id,
                                           const std::function<bool()>& is_open);
    /// False when the session had none.
    bool detach(std::int64_t session_id);

    /// Shows a frame: true when the session's texture has it. A texture that failed once stays without frames
    /// until it is attached again; the error says why each time.
    std::expected<bool, std::string> present(std::int64_t session_id, const platform::PixelBuffer& frame);

 private:
    struct Sink {
        std::int64_t texture_id;
        std::string failure;  ///< empty while all is well
    };

    Present* const present_;
    std::mutex sinks_lock_;
    std::map<std::int64_t, Sink> sinks_;  ///< by session
};

}  // namespace quillomar::client

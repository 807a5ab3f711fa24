#pragma once

#include <string_view>

namespace quillomar::codec {

/// The debug log of the H.264 and H.265 codecs. It is enabled if QUILLOMAR_VT_DEBUG is set or
/// /tmp/quillomar-vt-debug exists when the encoder or decoder is created.
class H26xDiagnostics {
 public:
    H26xDiagnostics();
    void line(std::string_view text) const;

 private:
    bool on_;
};

}  // namespace quillomar::codec

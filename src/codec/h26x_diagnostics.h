#pragma once

#include <string_view>

namespace quillomar::codec {

/// The debug log of the H.264 and H.265 codecs. It is enabled if QUILLOMAR_VT_DEBUG is set or
/// /tmp/quillomar-vt-debug exists when the encoder or decoder is created.
class H26xDiagnostics {
 public:
    H26xDiagnostics();
    void log(std::string_view line) const;

 private:
    bool enabled_;
};

}  // namespace quillomar::codec

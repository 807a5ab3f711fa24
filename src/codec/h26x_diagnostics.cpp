#include "codec/h26x_diagnostics.h"

#include <cstdlib>
#include <filesystem>
#include <string>

#include "base/debug_file.h"

namespace quillomar::codec {

H26xDiagnostics::H26xDiagnostics() {
    std::error_code ignored;
    on_ = std::getenv("QUILLOMAR_VT_DEBUG") || std::filesystem::exists("/tmp/quillomar-vt-debug", ignored);
}

void H26xDiagnostics::line(std::string_view text) const {
    if (on_) base::append_to_debug_file("/tmp/quillomar-vt-diag.log", std::string(text) + "\n");
}

}  // namespace quillomar::codec

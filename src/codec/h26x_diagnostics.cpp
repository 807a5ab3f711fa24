#include "codec/h26x_diagnostics.h"

#include <cstdlib>
#include <filesystem>
#include <string>

#include "base/debug_file.h"

namespace quillomar::codec {

H26xDiagnostics::H26xDiagnostics() {
    std::error_code ignored;
    enabled_ =
        std::getenv("QUILLOMAR_VT_DEBUG") || std::filesystem::exists("/tmp/quillomar-vt-debug", ignored);
}

void H26xDiagnostics::log(std::string_view line) const {
    if (enabled_) base::append_to_debug_file("/tmp/quillomar-vt-diag.log", std::string(line) + "\n");
}

}  // namespace quillomar::codec

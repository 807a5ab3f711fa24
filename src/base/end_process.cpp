#include "base/end_process.h"

#include <cstdio>
#include <cstdlib>

namespace quillomar::base {

void end_process(std::string_view line) {
    std::fprintf(stderr, "%.*s\n", static_cast<int>(line.size()), line.data());
    std::abort();
}

}  // namespace quillomar::base

#include "host/input/input_trace.h"

#include <unistd.h>

#include "base/environment.h"

namespace quillomar::host {

bool input_trace_enabled() {
    static const bool enabled =
        base::trimmed_environment("QUILLOMAR_INPUT_TRACE") == "1" && ::isatty(STDERR_FILENO) == 1;
    return enabled;
}

}  // namespace quillomar::host

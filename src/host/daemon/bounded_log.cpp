#include "host/daemon/bounded_log.h"

#include <unistd.h>

#include "base/log_streams.h"
#include "base/system_call.h"
#include "base/thread.h"

namespace quillomar::host {
namespace {

constexpr Duration kMaxWait = 2s;

/// Writes directly to the descriptor. The stream's lock would keep the process from exiting while a write is
/// blocked.
void write_to_standard_error(std::string_view text) {
    while (!text.empty()) {
        const auto written =
            base::retry_interrupted([&] { return ::write(STDERR_FILENO, text.data(), text.size()); });
        if (!written) return;
        text.remove_prefix(*written);
    }
}

}  // namespace

void log_line_bounded(std::string text) {
    text = base::log_line_start() + text + '\n';
    auto thread =
        base::Thread::start("host-log-bounded", [text = std::move(text)] { write_to_standard_error(text); });
    if (thread && !thread->join_until(base::monotonic_now() + kMaxWait)) thread->detach();
}

}  // namespace quillomar::host

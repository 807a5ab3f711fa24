#include "base/log_streams.h"

#include <fmt/chrono.h>
#include <limits.h>
#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <csignal>
#include <cstdio>
#include <string_view>
#include <utility>

#include "base/poll.h"

namespace quillomar::base {
namespace {

constexpr std::size_t kAtOnce = PIPE_BUF;  // if poll() reports space in a pipe, this much fits

std::atomic<bool> dated = false;
std::atomic<int> indented_lines = STDERR_FILENO;  ///< descriptor for indented lines on standard error

std::string with_times(std::string_view text, bool& at_line_start) {
    std::string lines;
    for (const char c : text) {
        if (std::exchange(at_line_start, c == '\n')) lines += log_line_start();
        lines += c;
    }
    return lines;
}

template <int kDescriptor>
ssize_t write_or_leave_out(void*, const char* text, std::size_t size) {
    // Both are guarded by the stream's lock.
    static bool at_line_start = true;
    static int descriptor = kDescriptor;
    if (kDescriptor == STDERR_FILENO && at_line_start)
        descriptor = std::string_view(text, size).starts_with(' ') ? indented_lines.load() : kDescriptor;
    const std::string lines = with_times({text, size}, at_line_start);
    for (std::string_view rest = lines; !rest.empty();) {
        const auto ready = wait_until_ready(descriptor, POLLOUT, monotonic_now());
        if (!ready || !*ready) break;
        const auto written = retry_interrupted(
            [&] { return ::write(descriptor, rest.data(), std::min(rest.size(), kAtOnce)); });
        if (!written) break;
        rest.remove_prefix(*written);
    }
    return static_cast<ssize_t>(size);
}

template <int kDescriptor>
void replace(FILE*& stream, int buffering) {
    cookie_io_functions_t functions{};
    functions.write = write_or_leave_out<kDescriptor>;
    FILE* const patient = ::fopencookie(nullptr, "w", functions);
    if (!patient) return;
    std::setvbuf(patient, nullptr, buffering, 0);
    std::fflush(stream);
    stream = patient;
}

}  // namespace

void detach_from_log_readers() {
    std::signal(SIGPIPE, SIG_IGN);  // otherwise, the process would end if its log's reader has exited
    replace<STDOUT_FILENO>(stdout, _IOLBF);
    replace<STDERR_FILENO>(stderr, _IONBF);
}

void date_log_lines() { dated = true; }
void write_indented_lines_to(int descriptor) { indented_lines = descriptor; }

std::string log_line_start() {
    if (!dated) return {};
    const std::uint64_t now = unix_time_ms();
    return fmt::format("{:%FT%T}.{:03} ", fmt::localtime(static_cast<std::time_t>(now / 1000)), now % 1000);
}

}  // namespace quillomar::base

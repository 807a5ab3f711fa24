#include "base/log_streams.h"

#include <limits.h>
#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <string_view>

#include "base/poll.h"

namespace quillomar::base {
namespace {

constexpr std::size_t kAtOnce = PIPE_BUF;  // for so much there is room where poll() says that there is some

template <int kDescriptor>
ssize_t write_or_leave_out(void*, const char* text, std::size_t size) {
    for (std::string_view rest(text, size); !rest.empty();) {
        const auto ready = wait_until_ready(kDescriptor, POLLOUT, monotonic_now());
        if (!ready || !*ready) break;
        const auto written = retry_interrupted(
            [&] { return ::write(kDescriptor, rest.data(), std::min(rest.size(), kAtOnce)); });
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
    replace<STDOUT_FILENO>(stdout, _IOLBF);
    replace<STDERR_FILENO>(stderr, _IONBF);
}

}  // namespace quillomar::base

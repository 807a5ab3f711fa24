#pragma once

#include "base/clock.h"

namespace quillomar::e2e {

/// What the codec libraries alone have taken of the processors' time in this process, on all threads.
struct CodecTime {
    Duration encoding{};
    Duration decoding{};
};
CodecTime codec_time();

}  // namespace quillomar::e2e

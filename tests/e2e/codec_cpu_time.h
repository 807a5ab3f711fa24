#pragma once

#include "base/clock.h"

namespace quillomar::e2e {

/// Processor time that the codec libraries have used in this process, on all threads.
struct CodecTime {
    Duration encoding{};
    Duration decoding{};
};
CodecTime codec_time();

}  // namespace quillomar::e2e

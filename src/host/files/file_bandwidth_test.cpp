#include "host/files/file_bandwidth.h"

#include <gtest/gtest.h>

namespace quillomar::host {
namespace {

TEST(FileBandwidth, FilesUseWhatOtherDataLeavesButAtLeastAFifth) {
    constexpr std::uint64_t kBlock = 1024;
    struct Case {
        const char* name;
        std::uint64_t allowance, path_bytes_per_second;
        double other_data;  ///< bytes per second
        double expected;
    };
    const Case cases[] = {
        {"free path", 32'768, 1'000'000, 0, 1'000'000},
        {"free path with 300 kbit/s", 32'768, 37'500, 0, 37'500},
        {"beside a video", 32'768, 1'000'000, 600'000, 400'000},
        {"beside a video that fills the path", 32'768, 1'000'000, 1'200'000, 200'000},
        {"congestion", 0, 0, 1'000'000, 10'000},
    };
    for (const Case& one : cases) {
        SCOPED_TRACE(one.name);
        const Instant start(1h);
        FileBandwidth bandwidth(0);
        std::uint64_t file_bytes = 0;
        int pauses = 0;
        for (Instant now = start; now < start + 10s;) {
            const double seconds = std::chrono::duration<double>(now - start).count();
            const auto other_bytes = static_cast<std::uint64_t>(one.other_data * seconds);
            const std::uint64_t available =
                bandwidth.available(one.allowance, one.path_bytes_per_second, file_bytes + other_bytes, now);
            file_bytes += (available + kBlock - 1) / kBlock * kBlock;
            if (available > 0) continue;
            now = std::max(now + 1ms, bandwidth.next_due());
            ++pauses;
        }
        EXPECT_LT(pauses, 3000) << "the thread hardly sleeps";
        EXPECT_NEAR(static_cast<double>(file_bytes) / 10, one.expected, one.expected / 10);
    }
}

}  // namespace
}  // namespace quillomar::host

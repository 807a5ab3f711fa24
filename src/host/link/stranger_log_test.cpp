#include "host/link/stranger_log.h"

#include "host/session/testing/memory_session.h"

namespace quillomar::host {
namespace {

using ::testing::internal::CaptureStderr;
using ::testing::internal::GetCapturedStderr;

TEST(StrangerLog, CountsWhatItLeavesOut) {
    StrangerLog log("daemon");
    const Instant now = base::monotonic_now();
    int allowed = 0;
    for (int i = 0; i < 1000; ++i) allowed += log.allows_line(now);
    EXPECT_EQ(allowed, 10);
    CaptureStderr();
    EXPECT_TRUE(log.allows_line(now + 1s));
    EXPECT_TRUE(log.allows_line(now + 1s));
    EXPECT_EQ(GetCapturedStderr(), "[daemon] 990 more refused datagrams were not logged\n");
}

TEST(StrangerLog, ForgeriesInTheControllersNameDoNotFillTheLog) {
    testing::MemorySession session;
    CaptureStderr();
    for (int i = 0; i < 2000; ++i) {
        protocol::Frame forged = session.from_controller(protocol::PayloadType::ControlPing, Bytes(8));
        forged.payload[0] ^= 1;
        EXPECT_FALSE(session.link.open(forged, "ignoring undecryptable ControlPing"));
    }
    const std::string log = GetCapturedStderr();
    EXPECT_TRUE(log.starts_with("ignoring undecryptable ControlPing: AeadOpenFailed\n")) << log;
    EXPECT_LT(std::count(log.begin(), log.end(), '\n'), 100);
}

}  // namespace
}  // namespace quillomar::host

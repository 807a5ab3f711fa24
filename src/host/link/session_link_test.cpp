#include "host/session/testing/memory_session.h"

namespace quillomar::host {
namespace {

TEST(SessionLink, ForgedFramesDontFloodTheLog) {
    testing::MemorySession session;
    ::testing::internal::CaptureStderr();
    for (int i = 0; i < 2000; ++i) {
        protocol::Frame forged = session.from_controller(protocol::PayloadType::ControlPing, Bytes(8));
        forged.payload[0] ^= 1;
        EXPECT_FALSE(session.link.open(forged));
    }
    const std::string log = ::testing::internal::GetCapturedStderr();
    EXPECT_TRUE(log.starts_with("    [session] ignoring undecryptable ControlPing: AeadOpenFailed\n")) << log;
    EXPECT_LT(std::count(log.begin(), log.end(), '\n'), 100);
}

}  // namespace
}  // namespace quillomar::host

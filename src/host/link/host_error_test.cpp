#include "host/link/host_error.h"

#include <gtest/gtest.h>

#include "host/desktop/notice_events.h"

namespace quillomar::host {
namespace {

TEST(HostError, PrintsTheWrappedError) {
    EXPECT_EQ(base::debug(HostTransportError{host_transport_error::PacketTruncated{12}}),
              "Transport(PacketTruncated { actual: 12 })");
    EXPECT_EQ(base::debug(NoticeState(notice_state::Failed{""})), "Failed(\"\")");
}

}  // namespace
}  // namespace quillomar::host

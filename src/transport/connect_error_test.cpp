#include "transport/connect_error.h"

#include <gtest/gtest.h>

namespace quillomar::transport {
namespace {

TEST(ConnectError, HasAMessageForTheUser) {
    const std::pair<ConnectError, const char*> cases[] = {
        {connect_error::Io{base::IoError::fixed(base::IoErrorKind::TimedOut, "UDP receive timed out")},
         "io: UDP receive timed out"},
        {connect_error::Protocol{"frame encode failed"}, "protocol: frame encode failed"},
        {connect_error::ProtocolDetail{"frame encode failed"}, "protocol: frame encode failed"},
        {connect_error::Session{session_error::DuplicateSequence{2}},
         "session: DuplicateSequence { got: 2 }"},
        {connect_error::CustodySignFailed{"ClientHello signer", ControllerKeyCustodyError::AuthCanceled},
         "crypto: ClientHello signer: controller custody sign failed: AuthCanceled"},
        {connect_error::HostBelowVersionFloor{std::nullopt, "unreported", "4.1.0"},
         "host_below_version_floor: the remote host's Quillomar version is unknown (unreported); upgrade the "
         "host to "
         "4.1.0 or later"},
    };
    for (const auto& [error, text] : cases) EXPECT_EQ(message(error), text);
}

}  // namespace
}  // namespace quillomar::transport

/*
 * Runs real handshakes over loopback TCP, with both ends in this process. Each test gives the two
 * ends an own certificate and a list of pinned ones, and checks which side accepts or refuses the
 * other and with which message. Because establishing a stream blocks, a full handshake needs a
 * second thread for the accepting end.
 */
#include "pop/federation/tls_stream.h"

#include <gtest/gtest.h>

#include "base/testing/eventually.h"
#include "base/testing/loopback.h"
#include "base/thread.h"
#include "pop/federation/testing/certificates.h"

namespace quillomar::pop {
namespace {

using Established = std::expected<TlsStream, base::IoError>;

TunnelIdentity identity_of(const testing::TunnelCertificate& own, std::vector<PinnedPeer> peers) {
    return load_tunnel_identity(own.certificate, own.key, std::move(peers)).value();
}
// The loopback address only fills the field: the handshake compares certificates, not addresses.
PinnedPeer pinned(const char* region, const testing::TunnelCertificate& certificate) {
    return load_pinned_certificate(region, certificate.certificate, testing::kLoopback).value();
}

class TlsStreamTest : public ::testing::Test {
 protected:
    /// Performs a handshake and returns the results of the accepting and of the dialling end.
    std::pair<Established, Established> shake_hands(const TunnelIdentity& dialling,
                                                    const TunnelIdentity& accepting) {
        // The system completes the connection through the listener's queue, so connecting before
        // anyone accepts doesn't hang.
        auto client = base::TcpStream::connect(listener.local_address().value()).value();
        // Filled by the server thread and read only after join(), so it needs no lock.
        std::optional<Established> accepted;
        auto server = base::Thread::start("server", [&] {
            accepted.emplace(TlsStream::establish(listener.accept().value().stream, TunnelRole::Accepting,
                                                  accepting, accepting.pinned_peers, deadline));
        });
        Established dialled = TlsStream::establish(std::move(client), TunnelRole::Dialling, dialling,
                                                   dialling.pinned_peers, deadline);
        server->join();
        return {*std::move(accepted), std::move(dialled)};
    }

    const base::TcpListener listener = base::TcpListener::bind(testing::kLoopback).value();
    const Instant deadline = base::monotonic_now() + testing::kTimeout;
    // Each call generates a new key, so the three certificates differ and none can pass for
    // another.
    const testing::TunnelCertificate sg = testing::make_certificate();
    const testing::TunnelCertificate hk = testing::make_certificate();
    const testing::TunnelCertificate cn = testing::make_certificate();
};

// The generated certificates are expired and nameless, so success here also shows that pinning
// replaces the usual checks of dates and names.
TEST_F(TlsStreamTest, ConnectsRelaysThatPinnedEachOther) {
    auto [accepted, dialled] =
        shake_hands(identity_of(sg, {pinned("HK", hk)}), identity_of(hk, {pinned("SG", sg)}));
    ASSERT_TRUE(accepted) << accepted.error().message();
    ASSERT_TRUE(dialled) << dialled.error().message();
    // Each end reports the other one: the accepting relay holds "hk" and sees the region pinned
    // for "sg".
    EXPECT_EQ(accepted->peer().region, "SG");
    EXPECT_EQ(dialled->peer().region, "HK");
    EXPECT_TRUE(accepted->carries_home_status());
    EXPECT_TRUE(dialled->carries_home_status());

    const Bytes sent = {1, 2, 3};
    EXPECT_EQ(dialled->try_write(sent), sent.size());
    Bytes received(10);
    // The bytes may still be on their way, and reading too early would give WouldBlock.
    ASSERT_TRUE(base::wait_for_input({accepted->fd()}, deadline).value());
    EXPECT_EQ(accepted->try_read(received), sent.size());
    // The connection is open but drained, which must be distinguishable from the 0 that marks the
    // end.
    EXPECT_EQ(accepted->try_read(received).error().kind(), base::IoErrorKind::WouldBlock);
}

TEST_F(TlsStreamTest, RejectsEveryOtherCertificate) {
    auto [accepted, dialled] =
        shake_hands(identity_of(cn, {pinned("HK", hk)}), identity_of(hk, {pinned("SG", sg)}));
    // Only the accepting end is checked. In TLS 1.3 the dialling end can finish its handshake
    // before its certificate has been judged, so its result isn't certain.
    ASSERT_FALSE(accepted);
    EXPECT_EQ(accepted.error().message(), "client cert not pinned");

    // Now the accepting end presents "cn" where the dialling end has pinned "hk". The dialling end
    // breaks off before sending its own certificate, so the other end fails, too.
    auto impostor = shake_hands(identity_of(sg, {pinned("HK", hk)}), identity_of(cn, {pinned("SG", sg)}));
    ASSERT_FALSE(impostor.second);
    EXPECT_EQ(impostor.second.error().message(), "server cert not pinned");
    EXPECT_FALSE(impostor.first);
}

TEST_F(TlsStreamTest, TimesOutOnASilentPeer) {
    // Has to stay in scope although it sends nothing: closing it would end the handshake with a
    // connection error instead of the timeout.
    auto client = base::TcpStream::connect(listener.local_address().value()).value();
    const TunnelIdentity identity = identity_of(hk, {pinned("SG", sg)});
    auto accepted = TlsStream::establish(listener.accept().value().stream, TunnelRole::Accepting, identity,
                                         identity.pinned_peers, base::monotonic_now() + 10ms);
    ASSERT_FALSE(accepted);
    EXPECT_EQ(accepted.error().message(), "absolute deadline exceeded");
}

}  // namespace
}  // namespace quillomar::pop

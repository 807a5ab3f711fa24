#include "pop/tcp/relay_session.h"

#include <gtest/gtest.h>

#include "base/testing/loopback.h"

namespace quillomar::pop {
namespace {

struct Connection {
    explicit Connection(const base::TcpListener& relay)
        : peer(base::TcpStream::connect(*relay.local_address()).value()),
          leg(std::make_shared<base::TcpStream>(relay.accept().value().stream)) {}

    base::TcpStream peer;
    std::shared_ptr<base::TcpStream> leg;
};

TEST(RelaySession, EndsWhenAPeerReadsNothingForThirtySeconds) {
    const auto relay = base::TcpListener::bind(testing::kLoopback).value();
    Connection host(relay), client(relay);
    HostBindings bindings;
    PendingLegs pending;
    BridgeRegistry bridges;
    Reporter reporter;
    TcpCounters counters;
    const BridgeContext context{bindings, pending, bridges, reporter, counters};
    base::Poller poller;
    Bytes buffer(65536);
    const Instant started_at = base::monotonic_now();
    RelaySession session({1, {host.leg, started_at}, {client.leg, started_at}, {}, {}, {}}, 2, context,
                         poller, buffer);

    Bytes record(1404);
    base::put_big_endian(record.data(), std::uint32_t{1400});
    Bytes records;
    for (int i = 0; i < 100; ++i) records.insert(records.end(), record.begin(), record.end());
    for (int full = 0; full < 10;) {  // until the buffers of both connections are full
        full = host.peer.try_write(records) ? 0 : full + 1;
        session.ready(Side::Host, {2, true, false}, started_at);
    }
    session.check_timers(started_at + 29s);
    EXPECT_FALSE(session.over());
    session.check_timers(started_at + 30s);
    EXPECT_TRUE(session.over());
}

}  // namespace
}  // namespace quillomar::pop

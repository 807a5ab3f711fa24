#include "host/daemon/controller_workers.h"

#include <gmock/gmock.h>

#include <latch>

namespace quillomar::host {
namespace {

using ::testing::HasSubstr;

const base::SocketAddress kLoopback{base::IpAddress::v4(127, 0, 0, 1), 0};

TEST(ControllerWorkers, SlowSessionLosesFramesWithoutBlockingTheLoop) {
    const auto socket = std::make_shared<base::UdpSocket>(base::UdpSocket::bind(kLoopback).value());
    std::latch over(1);
    SessionStartContext session;
    session.create_backend = [&]() -> std::expected<std::shared_ptr<PlatformBackend>, std::string> {
        over.wait();
        return fail(std::string("no desktop"));
    };
    ::testing::internal::CaptureStderr();
    ControllerWorkers workers;
    workers.spawn(socket, {{}, kLoopback}, session);
    for (std::size_t i = 1; i < ControllerWorkers::kMaxQueued + 2000; ++i) {
        workers.forward_to_worker(kLoopback, {{}, kLoopback});
    }
    base::RateLimitedLog log_limit("daemon");
    const auto remove_ended = [&] { return workers.remove_ended(log_limit, base::monotonic_now()).workers; };
    EXPECT_TRUE(remove_ended().empty());
    over.count_down();
    while (remove_ended().empty()) std::this_thread::yield();

    const std::string log = ::testing::internal::GetCapturedStderr();
    EXPECT_THAT(log, HasSubstr("queue full (2048 datagrams); datagram dropped, dropped_total=1\n"));
    EXPECT_THAT(log, HasSubstr("dropped_total=1000\n"));
    EXPECT_THAT(log, HasSubstr("[daemon] controller 127.0.0.1:0 session error: no desktop\n"));
    EXPECT_EQ(std::ranges::count(log, '\n'), 4) << log;
}

}  // namespace
}  // namespace quillomar::host

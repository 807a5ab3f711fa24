#include "host/video/video_pacer.h"

#include <gtest/gtest.h>

#include <thread>

#include "base/testing/eventually.h"

namespace quillomar::host {
namespace {

using base::SocketAddress;
using protocol::Frame;
using Submitted = VideoPacer::Submitted;

const SocketAddress kLoopback{base::IpAddress::v4(127, 0, 0, 1), 0};
const SocketAddress kNowhere{base::IpAddress::v4(127, 0, 0, 1), 0};  // nothing can be sent to port 0

PacketBatch batch(std::size_t packets, std::size_t packet_size = Frame::kMaxLen) {
    PacketBatch batch;
    Frame frame;
    frame.payload.resize(packet_size - Frame::kHeaderLen);
    for (std::size_t i = 0; i < packets; ++i) {
        frame.seq = i;
        EXPECT_TRUE(batch.add(frame));
    }
    return batch;
}

struct VideoPacing : ::testing::Test {
    HostSocket host = HostSocket::bind(kLoopback).value();
    HostSocket controller = HostSocket::bind(kLoopback).value();
    std::unique_ptr<VideoPacer> pacer = spawn_video_pacer(host).value();

    void expect_packets(std::uint64_t count) {
        for (std::uint64_t i = 0; i < count; ++i) {
            auto received = controller.recv_frame(base::monotonic_now() + testing::kTimeout);
            ASSERT_TRUE(received) << base::debug(received.error());
            ASSERT_EQ(received->frame.seq, i);
        }
    }

    VideoPacer::Totals totals;
    void wait_for_frames(std::uint64_t count) {
        while (totals.frames_sent + totals.frames_failed < count) {
            std::this_thread::sleep_for(1ms);
            const VideoPacer::Totals more = pacer->take_totals();
            totals.frames_sent += more.frames_sent;
            totals.frames_failed += more.frames_failed;
            totals.bytes_sent += more.bytes_sent;
            totals.slept_us += more.slept_us;
        }
    }
};

TEST_F(VideoPacing, SendsEveryPacketInOrder) {
    ASSERT_EQ(pacer->submit(batch(100), controller.local_addr(), true), Submitted::Queued);
    expect_packets(100);
    wait_for_frames(1);
    EXPECT_EQ(totals.frames_sent, 1u);
    EXPECT_EQ(totals.bytes_sent, 140'000u);
    EXPECT_GT(totals.slept_us, 15'000u);
    EXPECT_EQ(pacer->queued_bytes(), 0u);

    ASSERT_EQ(pacer->submit(batch(50), controller.local_addr(), false), Submitted::Queued);
    expect_packets(50);
    EXPECT_TRUE(pacer->shutdown());
    EXPECT_GT(pacer->take_totals().slept_us, 5000u) << "repairs are paced, too";
    EXPECT_EQ(pacer->submit(batch(1), controller.local_addr(), true), Submitted::Gone);
}

TEST_F(VideoPacing, LargeVideoFrameWaitsForTheFirstProbeReply) {
    const auto packets_until_pause = [&] {
        std::uint64_t count = 0;
        while (controller.recv_frame(base::monotonic_now() + 100ms)) ++count;
        return count;
    };
    ASSERT_EQ(pacer->submit(batch(200), controller.local_addr(), true), Submitted::Queued);
    const std::uint64_t first = packets_until_pause();
    EXPECT_NEAR(static_cast<double>(first * Frame::kMaxLen), 100'000, 10'000);
    const auto burst = pacer->take_burst();  // triggers a probe
    ASSERT_TRUE(burst);
    EXPECT_LT(burst->bytes, 30'000U) << "on a slow network, the probe would be lost after more data";
    pacer->set_pace(6'000'000, false);
    EXPECT_EQ(packets_until_pause(), 0U) << "the bandwidth isn't known yet";
    pacer->set_pace(6'000'000);
    EXPECT_EQ(packets_until_pause(), 200 - first);
}

TEST_F(VideoPacing, RepairsOvertakeAVideoFrameOnASlowNetwork) {
    constexpr std::size_t kFrame = 20, kSmall = 100;
    pacer->set_pace(140'000);  // 10 ms per packet
    ASSERT_EQ(pacer->submit(batch(kFrame), controller.local_addr(), true), Submitted::Queued);
    ASSERT_EQ(pacer->submit(batch(1, kSmall), controller.local_addr(), false), Submitted::Queued);
    const Instant start = base::monotonic_now();
    std::size_t repaired_after = 0;
    for (std::size_t i = 0; i <= kFrame; ++i) {
        const auto received = controller.recv_frame(start + 10s);
        ASSERT_TRUE(received);
        if (received->frame.payload.size() < kSmall) repaired_after = i;
    }
    EXPECT_LT(repaired_after, kFrame);
    EXPECT_GT(base::monotonic_now() - start, 150ms);
}

TEST_F(VideoPacing, LimitsRepairsToASeparateBudget) {
    pacer->set_pace(1000);
    ASSERT_EQ(pacer->submit(batch(700), controller.local_addr(), true), Submitted::Queued);
    ASSERT_EQ(pacer->submit(batch(1497), controller.local_addr(), false), Submitted::Queued);
    EXPECT_LT(pacer->repair_budget(), 1400u);
    EXPECT_EQ(pacer->submit(batch(1), controller.local_addr(), false), Submitted::OverBudget);
    EXPECT_EQ(pacer->submit(batch(1), controller.local_addr(), true), Submitted::Queued);
    EXPECT_EQ(pacer->submit(batch(32'768, Frame::kHeaderLen), controller.local_addr(), true),
              Submitted::OverBudget);
    EXPECT_TRUE(pacer->abort());
}

TEST_F(VideoPacing, FailsAfterThreeConsecutiveErrors) {
    for (int i = 0; i < 2; ++i) {
        ASSERT_EQ(pacer->submit(batch(2), kNowhere, true), Submitted::Queued);
        ASSERT_EQ(pacer->submit(batch(1), controller.local_addr(), true), Submitted::Queued);
    }
    wait_for_frames(4);
    EXPECT_EQ(totals.frames_failed, 2u);
    EXPECT_FALSE(pacer->failed());

    ASSERT_EQ(pacer->submit(batch(4), kNowhere, true), Submitted::Queued);
    wait_for_frames(5);
    EXPECT_TRUE(pacer->failed());
    ASSERT_EQ(pacer->submit(batch(1), controller.local_addr(), true), Submitted::Queued);
    EXPECT_TRUE(pacer->shutdown());
    EXPECT_EQ(pacer->take_totals().frames_sent, 0u) << "after the failure it discards everything";
}

TEST_F(VideoPacing, StopsInTheMiddleOfAFrame) {
    ASSERT_EQ(pacer->submit(batch(20'000), controller.local_addr(), true), Submitted::Queued);  // takes 4.7 s
    std::this_thread::sleep_for(20ms);
    EXPECT_TRUE(pacer->abort());
    const VideoPacer::Totals stopped = pacer->take_totals();
    EXPECT_EQ(stopped.frames_sent + stopped.frames_failed, 0u);
    EXPECT_TRUE(pacer->abort()) << "already stopped";
}

}  // namespace
}  // namespace quillomar::host

#include "host/link/bandwidth_estimator.h"

#include <gtest/gtest.h>

#include <map>
#include <random>

#include "base/testing/bulk_download.h"

namespace quillomar::host {
namespace {

constexpr std::uint64_t kPacket = 1400;
constexpr std::uint64_t kKbps = 125;  // bytes per second

/// Simulates a session that sends a changing picture as fast as the estimate permits, over a simulated
/// network path.
class SimulatedSession {
 public:
    SimulatedSession(std::uint32_t kbps, Duration queue, Duration one_way = 10ms, double loss = 0)
        : bottleneck_(kbps * kKbps, queue), one_way_(one_way), loss_(loss) {}

    void set_bandwidth(std::uint32_t kbps) { bottleneck_.set_bandwidth(kbps * kKbps); }
    void add_download() { download_.emplace(2 * one_way_, now_); }

    struct Result {
        double kbps = 0;   ///< received by the controller
        Duration queue{};  ///< 95th percentile of the queueing delay
        double lost = 0;   ///< share of lost packets
        double download_kbps = 0;
        Duration longest_pause{};  ///< between two video frames
    };
    /// Sends up to 30 video frames per second, as the estimate permits. `picture` is the maximum size of a
    /// frame.
    Result run(Duration length, std::uint64_t picture = 1'000'000) {
        std::vector<Duration> queues;
        std::uint64_t arrived = 0, lost = 0;
        Duration longest_pause{};
        const std::uint64_t downloaded = download_ ? download_->bytes() : 0;
        const Instant end = now_ + length;
        for (; now_ < end; now_ += step) {
            if (download_) download_->run(bottleneck_, now_);
            receive_answers();
            if (now_ >= estimate.next_probe_at(sent_)) send_probe({});
            if (now_ >= next_picture_ && waiting_ == 0 && estimate.available_bytes(sent_, now_) > 0) {
                longest_pause = std::max(longest_pause, now_ - std::exchange(last_picture_, now_));
                next_picture_ = now_ + 33ms;
                waiting_ = std::min(picture, estimate.bytes_per_second() / 30);
                if (sent_ == 0) waiting_ = kFirstPicture;
                burst_ = {0, now_};
            }
            paced_ = std::max(paced_, now_ - 1ms);
            while (waiting_ > 0 && paced_ <= now_) {
                paced_ += Duration(kPacket * 1'000'000'000 / estimate.pace());
                waiting_ -= std::min(waiting_, kPacket);
                sent_ += kPacket;
                burst_.bytes += kPacket;
                const bool passes = !happens(loss_) && bottleneck_.pass(kPacket, now_);
                ++(passes ? received_ : missed_);
                ++(passes ? arrived : lost);
            }
            if (waiting_ == 0 && burst_.bytes > 0) {
                if (now_ >= estimate.next_probe_at(sent_, burst_)) send_probe(burst_);
                burst_ = {};
            }
            queues.push_back(bottleneck_.queue(now_));
        }
        std::sort(queues.begin(), queues.end());
        const double seconds = std::chrono::duration<double>(length).count();
        return {static_cast<double>(arrived * kPacket) / kKbps / seconds, queues[queues.size() * 95 / 100],
                static_cast<double>(lost) / static_cast<double>(std::max<std::uint64_t>(arrived + lost, 1)),
                download_ ? static_cast<double>(download_->bytes() - downloaded) / kKbps / seconds : 0,
                longest_pause};
    }

    BandwidthEstimator estimate{Instant(1h)};
    Duration step = 1ms;

 private:
    static constexpr std::uint64_t kFirstPicture = 100'000;

    bool happens(double chance) { return std::uniform_real_distribution<>()(random_) < chance; }
    void send_probe(const Burst& burst) {
        estimate.probe_sent(++probe_, sent_, now_, burst);
        const auto passed = bottleneck_.pass(100, now_);
        if (passed && !happens(loss_)) answers_.emplace(*passed + 2 * one_way_, probe_);
    }
    void receive_answers() {
        for (; !answers_.empty() && answers_.begin()->first <= now_; answers_.erase(answers_.begin())) {
            const std::uint64_t all = received_ + missed_;
            const auto loss = static_cast<std::uint32_t>(all == 0 ? 0 : missed_ * 1000 / all);
            received_ = missed_ = 0;
            estimate.answered(answers_.begin()->second, loss, now_);
        }
    }

    testing::Bottleneck bottleneck_;
    Duration one_way_;
    double loss_;
    std::optional<testing::BulkDownload> download_;
    std::mt19937 random_;
    Instant now_{1h};
    std::uint64_t probe_ = 0;
    std::multimap<Instant, std::uint64_t> answers_;
    std::uint64_t sent_ = 0, waiting_ = 0;
    std::uint64_t received_ = 0, missed_ = 0;  // since the last answer
    Instant next_picture_ = now_, last_picture_ = now_;
    Instant paced_ = now_;
    Burst burst_;
};

std::ostream& operator<<(std::ostream& out, const SimulatedSession::Result& result) {
    return out << result.kbps << " kbit/s, queue " << result.queue / 1ms << " ms, lost " << result.lost * 100
               << " %, download " << result.download_kbps;
}

struct NetworkPath {
    std::uint32_t kbps;
    Duration queue;
    Duration one_way = 10ms;
    double loss = 0;
};

class BandwidthEstimatorTest : public ::testing::TestWithParam<NetworkPath> {};

TEST_P(BandwidthEstimatorTest, UsesTheBandwidthAndKeepsTheQueueShort) {
    const NetworkPath& path = GetParam();
    SimulatedSession session(path.kbps, path.queue, path.one_way, path.loss);
    const auto first = session.run(3s);
    const auto result = session.run(30s);
    EXPECT_LT(first.lost, path.loss + 0.05);
    EXPECT_GT(result.kbps, path.kbps * 0.7);
    EXPECT_LT(result.queue, 200ms);
    EXPECT_LT(result.lost, path.loss + 0.05) << result;
}

INSTANTIATE_TEST_SUITE_P(, BandwidthEstimatorTest,
                         ::testing::Values(NetworkPath{1000, 1s}, NetworkPath{2000, 500ms},
                                           NetworkPath{5000, 300ms}, NetworkPath{10'000, 100ms},
                                           NetworkPath{20'000, 200ms, 150ms, 0.02},
                                           NetworkPath{100'000, 50ms}),
                         [](const auto& test) { return std::to_string(test.param.kbps) + "kbps"; });

TEST(BandwidthEstimatorChanges, InterruptionIsNotTakenForASlowNetwork) {
    Instant now(1h);
    BandwidthEstimator estimate(now);
    std::uint64_t sent = 0, probe = 0;
    const auto send = [&] { estimate.probe_sent(++probe, sent += 100'000, now += 50ms); };
    for (int i = 0; i < 50; ++i) {
        send();
        estimate.answered(probe, 0, now += 10ms);
    }
    const std::uint64_t before = estimate.bytes_per_second();
    const std::uint64_t first = probe + 1;
    for (int i = 0; i < 5; ++i) send();
    now += 5s;
    for (std::uint64_t id = first; id <= probe; ++id) estimate.answered(id, 0, now += 1ms);
    EXPECT_GE(estimate.bytes_per_second(), before);
}

TEST(BandwidthEstimatorChanges, AreFollowedWithinThreeSeconds) {
    SimulatedSession session(20'000, 300ms);
    session.run(10s);
    for (int i = 0; i < 3; ++i) {
        session.set_bandwidth(2000);
        session.run(3s);
        const auto slow = session.run(7s);
        EXPECT_GT(slow.kbps, 1400) << slow;
        EXPECT_LT(slow.queue, 200ms);
        session.set_bandwidth(20'000);
        session.run(3s);
        const auto fast = session.run(7s);
        EXPECT_GT(fast.kbps, 14'000) << fast;
    }
}

TEST(BandwidthEstimator, AdaptsToAThrottledMobileNetwork) {
    SimulatedSession session(128, 1s);
    session.run(20s);
    const auto result = session.run(20s);
    EXPECT_LT(result.lost, 0.1);
    EXPECT_LT(result.queue, 900ms) << "the queue is never full";
}

TEST(BandwidthEstimator, StrongJitterIsntMistakenForASlowerNetwork) {
    constexpr std::uint64_t kAlwaysAvailable = 12'000;
    Instant now(1h);
    BandwidthEstimator bandwidth(now);
    std::uint64_t sent = 0;
    for (std::uint64_t id = 1; id <= 100; ++id) {
        bandwidth.probe_sent(id, sent += 20'000, now);
        now += id % 2 == 0 ? 20ms : 400ms;
        bandwidth.answered(id, 0, now);
    }
    bandwidth.probe_sent(101, sent, now);
    EXPECT_GT(bandwidth.available_bytes(sent, now + 300ms), kAlwaysAvailable);
    EXPECT_EQ(bandwidth.available_bytes(sent, now + 600ms), kAlwaysAvailable) << "the answer is overdue";
}

TEST(BandwidthEstimatorChanges, DontFillALargeQueue) {
    SimulatedSession session(20'000, 8s);
    session.run(10s, 23'000);
    session.set_bandwidth(500);
    EXPECT_LT(session.run(10s, 23'000).queue, 3500ms);
}

TEST(BandwidthEstimator, MeasuresUnusedBandwidthWithBursts) {
    constexpr std::uint64_t kPicture = 40'000;  // 10 Mbit/s
    for (const std::uint32_t kbps : {1'000'000, 100'000, 30'000, 15'000}) {
        SimulatedSession session(kbps, 50ms, 1ms);
        session.step = 100us;
        session.run(5s, kPicture);
        EXPECT_GT(session.estimate.bytes_per_second(), std::min(kbps, 150'000U) * kKbps * 2 / 3) << kbps;
        const auto result = session.run(20s, kPicture);
        const std::uint64_t max_bytes_per_second =
            std::max(kbps * kKbps * 3 / 2, BandwidthEstimator::kFirstBytesPerSecond * 11 / 10);
        EXPECT_LT(session.estimate.bytes_per_second(), max_bytes_per_second) << kbps;
        EXPECT_LT(result.lost, 0.001);
    }
}

TEST(BandwidthEstimator, SlowRepliesDontLowerTheEstimate) {
    BandwidthEstimator estimate(Instant(1h));
    Instant now(1h);
    std::uint64_t sent = 0;
    for (std::uint64_t probe = 1; probe < 200; ++probe) {
        estimate.probe_sent(probe, sent += 5000, now);
        now += probe % 3 == 0 ? 400ms : 5ms;
        estimate.answered(probe, 0, now);
        now += 100ms;
    }
    EXPECT_GE(estimate.bytes_per_second(), 6'000'000U);
    EXPECT_GT(estimate.available_bytes(sent, now), 20'000U);
}

/// Almost nothing is sent while the desktop doesn't change. The first large video frame must not be sent as
/// if the network were fast.
TEST(BandwidthEstimator, FirstLargeVideoFrameRevealsASlowNetwork) {
    Instant now(1h);
    BandwidthEstimator estimate(now);
    std::uint64_t sent = 0;
    for (std::uint64_t id = 1; id <= 20; ++id) {
        estimate.probe_sent(id, sent += 2000, now);
        estimate.answered(id, 0, now + 3ms);
        now += 1s;
    }
    EXPECT_FALSE(estimate.known());
    estimate.probe_sent(21, sent + 75'000, now, {75'000, now - 10ms});
    estimate.answered(21, 0, now + 600ms);
    EXPECT_TRUE(estimate.known());
    EXPECT_NEAR(static_cast<double>(estimate.bytes_per_second()), 1000 * kKbps, 100 * kKbps);
}

TEST(BandwidthEstimator, DetectsASlowNetworkEvenIfTheFirstRepliesAreLate) {
    const Instant start(1h);
    BandwidthEstimator estimate(start);
    estimate.probe_sent(1, 0, start);
    estimate.probe_sent(2, 38'000, start + 7ms, {38'000, start});
    estimate.answered(1, 0, start + 717ms);
    estimate.answered(2, 0, start + 720ms);
    EXPECT_TRUE(estimate.known());
    EXPECT_LT(estimate.bytes_per_second(), 1000 * kKbps);
    estimate.probe_sent(3, 43'000, start + 721ms);
    estimate.answered(3, 0, start + 821ms);
    EXPECT_LT(estimate.bytes_per_second(), 1000 * kKbps);
}

TEST(BandwidthEstimator, AudioAloneDoesntRevealTheBandwidth) {
    Instant now(1h);
    BandwidthEstimator estimate(now);
    for (std::uint64_t id = 1; id <= 20; ++id) {
        estimate.probe_sent(id, id * 15'000, now += 1s);
        estimate.answered(id, 0, now + 3ms);
    }
    EXPECT_FALSE(estimate.known());
}

/// The pacer sends only the first part of the first video frame. It sends the rest after the answer to a
/// probe.
TEST(BandwidthEstimator, RequestsAProbeRightAfterTheFirstBurst) {
    const Instant now(1h);
    BandwidthEstimator estimate(now);
    estimate.probe_sent(1, 0, now);
    EXPECT_GT(estimate.next_probe_at(100'000), now);
    EXPECT_LE(estimate.next_probe_at(100'000, {100'000, now}), now);
}

TEST(BandwidthEstimator, LostProbesAfterTheFirstVideoFrameMeanASlowNetwork) {
    const Instant start(1h);
    BandwidthEstimator estimate(start);
    estimate.probe_sent(1, 0, start);
    estimate.answered(1, 0, start + 2ms);
    estimate.probe_sent(2, 17'000, start + 3ms, {17'000, start});
    estimate.probe_sent(3, 70'000, start + 12ms, {70'000, start});
    estimate.probe_sent(4, 70'000, start + 115ms);
    estimate.answered(4, 0, start + 120ms);
    EXPECT_TRUE(estimate.known());
    EXPECT_LT(estimate.bytes_per_second(), 700'000U);
}

/// Simulates a file transfer over a fast local network.
TEST(BandwidthEstimator, NetworkFasterThanTheMaximumIsNotCongested) {
    Instant now{};
    BandwidthEstimator estimate(now);
    std::uint64_t sent = 0;
    for (std::uint64_t id = 1; id <= 30; ++id) {
        estimate.probe_sent(id, sent += 10'000'000, now);
        estimate.answered(id, 0, now + 1ms);
        EXPECT_LE(estimate.next_probe_at(sent + 10'000'000), now + 1ms);
        now += 100ms;
    }
    EXPECT_GT(estimate.available_bytes(sent + 10'000'000, now), 0U);
}

TEST(BandwidthEstimatorAmongOthers, LostReplyDoesntDelayVideoFrames) {
    SimulatedSession session(5000, 100ms);
    session.add_download();
    EXPECT_LT(session.run(10min).longest_pause, 800ms);
}

TEST(BandwidthEstimatorAmongOthers, VideoAndDownloadShareTheBandwidth) {
    for (const Duration queue : {100ms, 300ms}) {
        SimulatedSession session(10'000, queue);
        session.run(5s);
        session.add_download();
        session.run(60s);
        const auto result = session.run(240s);
        EXPECT_GT(result.kbps, 2000) << result;
        EXPECT_GT(result.download_kbps, 2000) << result;
    }
}

}  // namespace
}  // namespace quillomar::host

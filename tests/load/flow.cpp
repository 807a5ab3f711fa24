#include "flow.h"

#include <atomic>

#include "base/thread.h"

namespace quillomar::load {
namespace {

constexpr Duration kWarmUp = 500ms;
constexpr Duration kMeasured = 3s;
constexpr std::size_t kSenders = 2, kReceivers = 2;

/// Sends the datagrams of some of the lanes.
void send(const Flow& flow, std::size_t share, const std::stop_token& stop) {
    const Pattern& pattern = flow.pattern;
    const Instant started_at = base::monotonic_now();
    for (std::size_t i = share; !stop.stop_requested(); i += kSenders) {
        const Flow::Lane& lane = flow.lanes[i % flow.lanes.size()];
        if (pattern.per_second > 0) {
            const Instant due = started_at + i * pattern.burst_size * Duration(1s) / pattern.per_second;
            while (base::monotonic_now() < due) std::this_thread::yield();  // sleeping isn't precise enough
        }
        const std::vector<ByteView> burst(pattern.burst_size, lane.datagram);
        (void)lane.from->send_all_to(burst, lane.server);
    }
}

void count(const Flow& flow, std::size_t share, std::atomic<std::uint64_t>& counted,
           const std::stop_token& stop) {
    base::DatagramBatch batch(64);
    while (!stop.stop_requested()) {
        std::size_t arrived = 0;
        for (std::size_t i = share; i < flow.ends.size(); i += kReceivers) {
            while (flow.ends[i]->try_receive(batch) && batch.size() > 0) arrived += batch.size();
        }
        counted += arrived;
        if (arrived == 0) base::sleep_until(base::monotonic_now() + 50us, stop);
    }
}

}  // namespace

Throughput sample(const std::atomic<std::uint64_t>& counted,
                  const std::function<Duration()>& processor_time) {
    base::sleep_until(base::monotonic_now() + kWarmUp, {});
    const Instant started_at = base::monotonic_now();
    const Duration time_before = processor_time();
    const std::uint64_t before = counted;
    base::sleep_until(started_at + kMeasured, {});
    const auto arrived = static_cast<double>(counted - before);
    const auto seconds = [](Duration duration) { return std::chrono::duration<double>(duration).count(); };
    return {arrived / seconds(base::monotonic_now() - started_at),
            arrived / seconds(processor_time() - time_before)};
}

Throughput measure(const Flow& flow, const std::function<Duration()>& processor_time) {
    std::atomic<std::uint64_t> counted = 0;
    std::vector<base::Thread> threads;
    for (std::size_t share = 0; share < kReceivers; ++share) {
        threads.push_back(base::Thread::start("receiver", [&, share](const std::stop_token& stop) {
                              count(flow, share, counted, stop);
                          }).value());
    }
    for (std::size_t share = 0; share < kSenders; ++share) {
        threads.push_back(base::Thread::start("sender", [&, share](const std::stop_token& stop) {
                              send(flow, share, stop);
                          }).value());
    }
    const Throughput throughput = sample(counted, processor_time);
    for (base::Thread& thread : threads) thread.request_stop();
    return throughput;
}

}  // namespace quillomar::load

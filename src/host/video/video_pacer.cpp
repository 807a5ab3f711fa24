#include "host/video/video_pacer.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <utility>
#include <variant>

#include "base/channel.h"

namespace quillomar::host {
namespace {

constexpr std::size_t kMaxPacketsAtOnce = 64;
/// As long as the bandwidth is unknown, a probe is sent after this many bytes. On a slow network, a later
/// probe would get lost together with the data.
constexpr std::uint64_t kBytesBeforeProbe = 12'000;
constexpr std::uint64_t kMaxUnansweredBytes = 100'000;  // bytes that are sent before the answer to the probe
constexpr Duration kAnswerTimeout = 500ms;              // maximum time to wait for the answer

}  // namespace

/// State that is shared by the pacer and its thread. The thread can outlive the pacer.
struct VideoPacer::Shared {
    struct Job {
        PacketBatch batch;
        base::SocketAddress destination;
        bool fresh;
    };
    base::Channel<Job> jobs;
    base::Channel<Job> repairs;  ///< each repair also adds an empty job to `jobs`, which wakes the thread

    base::Channel<Burst> bursts{1};

    std::atomic<std::uint64_t> bytes_per_second = BandwidthEstimator::kFirstBytesPerSecond;

    std::atomic<bool> bandwidth_known = false;
    base::Channel<std::monostate> answers{1};

    std::atomic<std::uint64_t> queued_bytes = 0;
    std::atomic<std::uint64_t> queued_repair_bytes = 0;
    std::atomic<std::uint64_t> queued_packets = 0;

    std::atomic<std::uint64_t> frames_sent = 0;
    std::atomic<std::uint64_t> frames_failed = 0;
    std::atomic<std::uint64_t> bytes_sent = 0;
    std::atomic<std::uint64_t> slept_us = 0;

    std::atomic<bool> failed = false;

    // Used only on the thread.
    std::stop_token stop;
    std::uint32_t failures_in_a_row = 0;
    PacingSchedule schedule{base::monotonic_now()};
    Burst unconfirmed;  ///< sent since the last wait for an answer
    bool probe_triggered = false;

    void sleep_until(Instant due);
    void wait_for_answer();
    bool send_run(std::span<const ByteView> packets, const base::SocketAddress& destination,
                  HostSender& sender);
    void send(const Job& job, HostSender& sender);
    void send_repairs(HostSender& sender);
    void subtract_from_queue(const Job& job, std::size_t packets, std::size_t bytes);
    void discard(const Job& job, std::size_t sent_packets);
};

/// Returns early if the pacer is stopped.
void VideoPacer::Shared::sleep_until(Instant due) {
    const Instant started = base::monotonic_now();
    (void)base::sleep_until(due, stop);
    slept_us += base::microseconds(base::monotonic_now() - started);
}

void VideoPacer::Shared::wait_for_answer() {
    if (bandwidth_known) return;
    if (!probe_triggered && unconfirmed.bytes >= kBytesBeforeProbe)
        probe_triggered = bursts.try_send(Burst(unconfirmed)) == base::Sent::Ok;
    if (unconfirmed.bytes < kMaxUnansweredBytes) return;
    bursts.try_send(std::exchange(unconfirmed, {}));  // triggers a probe
    const Instant started = base::monotonic_now();
    (void)answers.recv_until(started + kAnswerTimeout, stop);
    slept_us += base::microseconds(base::monotonic_now() - started);
}

/// Returns true if all packets were sent.
bool VideoPacer::Shared::send_run(std::span<const ByteView> packets, const base::SocketAddress& destination,
                                  HostSender& sender) {
    bool all_sent = true;
    while (!packets.empty() && !stop.stop_requested() && !failed) {
        auto sent = sender.send_packets(packets, destination);
        if (!sent) {
            fmt::print(stderr, "    [session] send video chunk failed: {}\n", base::debug(sent.error()));
            all_sent = false;
            if (++failures_in_a_row >= kFailureLimit) failed = true;
        } else {
            failures_in_a_row = 0;
            for (ByteView packet : packets.first(*sent)) bytes_sent += packet.size();
        }
        packets = packets.subspan(sent.value_or(1));
    }
    return all_sent;
}

void VideoPacer::Shared::subtract_from_queue(const Job& job, std::size_t packets, std::size_t bytes) {
    queued_bytes -= bytes;
    if (!job.fresh) queued_repair_bytes -= bytes;
    queued_packets -= packets;
}

void VideoPacer::Shared::discard(const Job& job, std::size_t sent_packets) {
    std::size_t bytes = 0;
    for (std::size_t i = sent_packets; i < job.batch.size(); ++i) bytes += job.batch[i].size();
    subtract_from_queue(job, job.batch.size() - sent_packets, bytes);
}

void VideoPacer::Shared::send(const Job& job, HostSender& sender) {
    std::array<ByteView, kMaxPacketsAtOnce> run;
    bool all_sent = true;
    for (std::size_t next = 0; next < job.batch.size();) {
        if (job.fresh) send_repairs(sender);
        if (!failed) wait_for_answer();
        if (!failed && schedule.must_wait(base::monotonic_now())) sleep_until(schedule.next_due());
        if (failed || stop.stop_requested()) {
            discard(job, next);
            if (!all_sent) ++frames_failed;
            return;
        }
        const Instant now = base::monotonic_now();
        const std::uint64_t pace = bytes_per_second;
        if (unconfirmed.bytes == 0) unconfirmed.started_at = now;
        std::size_t count = 0, bytes = 0;
        do {
            run[count] = job.batch[next++];
            bytes += run[count].size();
            schedule.sent(run[count++].size(), now, pace);
        } while (count < run.size() && next < job.batch.size() && !schedule.must_wait(now));
        unconfirmed.bytes += bytes;
        all_sent &= send_run(std::span(run).first(count), job.destination, sender);
        subtract_from_queue(job, count, bytes);
    }
    if (!job.fresh || job.batch.empty()) return;
    ++(all_sent ? frames_sent : frames_failed);
}

/// Sends missing data before the rest of the current frame, which can't be decoded without it.
void VideoPacer::Shared::send_repairs(HostSender& sender) {
    while (const auto repair = repairs.try_recv()) send(*repair, sender);
}

void VideoPacer::run(Shared& shared, HostSender sender, std::stop_token stop) {
    shared.stop = std::move(stop);
    Burst burst;
    while (const auto job = shared.jobs.recv()) {
        if (burst.bytes == 0) burst.started_at = base::monotonic_now();
        burst.bytes += job->batch.bytes();
        shared.send(*job, sender);
        shared.send_repairs(sender);
        if (shared.queued_bytes > 0) continue;
        if (burst.bytes >= Burst::kLarge) shared.bursts.try_send(Burst(burst));
        burst = {};
    }
}

VideoPacer::VideoPacer(std::shared_ptr<Shared> shared, base::Thread thread)
    : shared_(std::move(shared)), thread_(std::move(thread)) {}

VideoPacer::~VideoPacer() {
    if (!abort()) thread_.detach();
}

VideoPacer::Submitted VideoPacer::submit(PacketBatch batch, const base::SocketAddress& destination,
                                         bool fresh) {
    const std::uint64_t bytes = batch.bytes();
    const std::uint64_t packets = batch.size();
    if (shared_->jobs.closed()) return Submitted::Gone;
    if (shared_->queued_bytes + bytes > kMaxBytes || shared_->queued_packets + packets > kMaxPackets ||
        (!fresh && shared_->queued_repair_bytes + bytes > kMaxRepairBytes)) {
        return Submitted::OverBudget;
    }
    shared_->queued_bytes += bytes;
    if (!fresh) shared_->queued_repair_bytes += bytes;
    shared_->queued_packets += packets;
    if (!fresh) shared_->repairs.send({std::exchange(batch, {}), destination, false});
    shared_->jobs.send({std::move(batch), destination, fresh});
    return Submitted::Queued;
}

void VideoPacer::discard_repairs() {
    while (const auto repair = shared_->repairs.try_recv()) shared_->discard(*repair, 0);
}

std::uint64_t VideoPacer::queued_bytes() const { return shared_->queued_bytes; }

std::uint64_t VideoPacer::queued_fresh_bytes() const {
    const std::uint64_t repairs = shared_->queued_repair_bytes;
    return std::max<std::uint64_t>(shared_->queued_bytes, repairs) - repairs;
}

std::uint64_t VideoPacer::repair_budget() const {
    const std::uint64_t queued = std::min<std::uint64_t>(shared_->queued_bytes, kMaxBytes);
    const std::uint64_t repairs = std::min<std::uint64_t>(shared_->queued_repair_bytes, kMaxRepairBytes);
    return std::min(kMaxBytes - queued, kMaxRepairBytes - repairs);
}

std::optional<Burst> VideoPacer::take_burst() { return shared_->bursts.try_recv(); }

void VideoPacer::set_waker(std::shared_ptr<const base::Waker> waker) {
    shared_->bursts.set_waker(std::move(waker));
}

void VideoPacer::set_pace(std::uint64_t bytes_per_second, bool bandwidth_known) {
    shared_->bytes_per_second = bytes_per_second;
    if (bandwidth_known && !shared_->bandwidth_known.exchange(true)) shared_->answers.try_send({});
}

bool VideoPacer::failed() const { return shared_->failed; }

bool VideoPacer::abort() {
    thread_.request_stop();
    shared_->jobs.close();
    return thread_.join_until(base::monotonic_now() + 500ms);
}

bool VideoPacer::shutdown() {
    shared_->jobs.close();
    return thread_.join_until(base::monotonic_now() + 2s) || abort();
}

VideoPacer::Totals VideoPacer::take_totals() {
    return {shared_->frames_sent.exchange(0), shared_->frames_failed.exchange(0),
            shared_->bytes_sent.exchange(0), shared_->slept_us.exchange(0)};
}

std::expected<std::unique_ptr<VideoPacer>, std::string> spawn_video_pacer(const HostSocket& listener) {
    auto shared = std::make_shared<VideoPacer::Shared>();
    auto body = [shared, sender = listener.sender()](std::stop_token stop) mutable {
        VideoPacer::run(*shared, std::move(sender), std::move(stop));
    };
    auto thread = base::Thread::start("video-pacer", std::move(body));
    if (!thread) return fail("video pacer thread: " + thread.error().message());
    return std::unique_ptr<VideoPacer>(new VideoPacer(std::move(shared), *std::move(thread)));
}

}  // namespace quillomar::host

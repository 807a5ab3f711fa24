#include "host/video/video_pacer.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <thread>

#include "base/channel.h"

namespace quillomar::host {
namespace {

constexpr Duration kSleepSlice = 2ms;  // how soon a stop is noticed
constexpr std::size_t kMostAtOnce = 64;

}  // namespace

Outcome<protocol::ProtocolError> PacketBatch::add(const protocol::Frame& frame) {
    TRY_DO(frame.append_to(encoded_));
    ends_.push_back(encoded_.size());
    return {};
}

ByteView PacketBatch::operator[](std::size_t index) const {
    const std::size_t begin = index == 0 ? 0 : ends_[index - 1];
    return ByteView(encoded_).subspan(begin, ends_[index] - begin);
}

/// What the pacer's owner and its thread have in common. The thread may outlive the owner.
struct VideoPacer::Shared {
    struct Job {
        PacketBatch batch;
        base::SocketAddress destination;
        bool fresh;
    };
    base::Channel<Job> jobs;

    std::atomic<std::uint64_t> queued_bytes = 0;
    std::atomic<std::uint64_t> queued_repair_bytes = 0;
    std::atomic<std::uint64_t> queued_packets = 0;

    std::atomic<std::uint64_t> frames_sent = 0;
    std::atomic<std::uint64_t> frames_failed = 0;
    std::atomic<std::uint64_t> bytes_sent = 0;
    std::atomic<std::uint64_t> slept_us = 0;

    std::atomic<bool> failed = false;
    std::atomic<bool> stop = false;
    std::uint32_t failures_in_a_row = 0;  // the thread's own

    bool sleep_until(Instant due);
    bool send_run(std::span<const ByteView> packets, const base::SocketAddress& destination,
                  HostSender& sender);
    void send(const Job& job, HostSender& sender);
};

/// False when the pacer is stopped meanwhile.
bool VideoPacer::Shared::sleep_until(Instant due) {
    const Instant started = base::monotonic_now();
    Instant now = started;
    while (now < due && !stop) {
        std::this_thread::sleep_until(std::min(due, now + kSleepSlice));
        now = base::monotonic_now();
    }
    slept_us += base::microseconds(now - started);
    return !stop;
}

/// Whether every packet went out.
bool VideoPacer::Shared::send_run(std::span<const ByteView> packets, const base::SocketAddress& destination,
                                  HostSender& sender) {
    bool all_sent = true;
    while (!packets.empty() && !stop && !failed) {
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

void VideoPacer::Shared::send(const Job& job, HostSender& sender) {
    PacingSchedule schedule(base::monotonic_now());
    std::array<ByteView, kMostAtOnce> run;
    bool all_sent = true;
    for (std::size_t next = 0; next < job.batch.size() && !failed;) {
        if (job.fresh && schedule.must_wait(base::monotonic_now()) && !sleep_until(schedule.due())) break;
        if (stop) break;
        const Instant now = base::monotonic_now();
        std::size_t count = 0;
        do {
            run[count] = job.batch[next++];
            schedule.sent(run[count++].size(), now);
        } while (count < run.size() && next < job.batch.size() && !(job.fresh && schedule.must_wait(now)));
        all_sent &= send_run(std::span(run).first(count), job.destination, sender);
    }
    if (!job.fresh) return;
    if (!all_sent) {
        ++frames_failed;
    } else if (!stop) {
        ++frames_sent;
    }
}

void VideoPacer::run(Shared& shared, HostSender sender) {
    while (auto job = shared.jobs.recv()) {
        shared.queued_bytes -= job->batch.bytes();
        if (!job->fresh) shared.queued_repair_bytes -= job->batch.bytes();
        shared.queued_packets -= job->batch.size();
        if (!shared.stop && !shared.failed) shared.send(*job, sender);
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
    if (shared_->queued_bytes + bytes > kMostBytes || shared_->queued_packets + packets > kMostPackets ||
        (!fresh && shared_->queued_repair_bytes + bytes > kMostRepairBytes)) {
        return Submitted::OverBudget;
    }
    shared_->queued_bytes += bytes;
    if (!fresh) shared_->queued_repair_bytes += bytes;
    shared_->queued_packets += packets;
    shared_->jobs.send({std::move(batch), destination, fresh});
    return Submitted::Queued;
}

std::uint64_t VideoPacer::queued_bytes() const { return shared_->queued_bytes; }

std::uint64_t VideoPacer::repair_budget() const {
    const std::uint64_t queued = std::min<std::uint64_t>(shared_->queued_bytes, kMostBytes);
    const std::uint64_t repairs = std::min<std::uint64_t>(shared_->queued_repair_bytes, kMostRepairBytes);
    return std::min(kMostBytes - queued, kMostRepairBytes - repairs);
}

bool VideoPacer::failed() const { return shared_->failed; }

bool VideoPacer::abort() {
    shared_->stop = true;
    shared_->jobs.close();
    return join_timeout(500ms);
}

bool VideoPacer::shutdown() {
    shared_->jobs.close();
    return join_timeout(2s) || abort();
}

VideoPacer::Totals VideoPacer::take_totals() {
    return {shared_->frames_sent.exchange(0), shared_->frames_failed.exchange(0),
            shared_->bytes_sent.exchange(0), shared_->slept_us.exchange(0)};
}

bool VideoPacer::join_timeout(Duration timeout) {
    const Instant deadline = base::monotonic_now() + timeout;
    while (!thread_.finished()) {
        if (base::monotonic_now() >= deadline) return false;
        std::this_thread::sleep_for(1ms);
    }
    thread_.join();
    return true;
}

std::expected<std::unique_ptr<VideoPacer>, std::string> spawn_video_pacer(const HostSocket& listener) {
    auto shared = std::make_shared<VideoPacer::Shared>();
    auto thread = base::Thread::start("video-pacer", [shared, sender = listener.sender()]() mutable {
        VideoPacer::run(*shared, std::move(sender));
    });
    if (!thread) return fail("video pacer thread: " + thread.error().message());
    return std::unique_ptr<VideoPacer>(new VideoPacer(std::move(shared), *std::move(thread)));
}

}  // namespace quillomar::host

#pragma once

#include <atomic>
#include <cstdint>
#include <expected>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/channel.h"
#include "base/thread.h"
#include "host/link/bandwidth_estimator.h"
#include "host/link/host_socket.h"
#include "host/link/pacing_schedule.h"
#include "host/link/packet_batch.h"

namespace quillomar::host {

/// Sends a session's video on a separate thread, so that the stream loop never waits for the network. Sends
/// as fast as the network permits. The packets of a large frame are spread over time, to avoid bursts.
class VideoPacer {
 public:
    static constexpr std::uint64_t kMaxBytes = 32 * 1024 * 1024;
    static constexpr std::uint64_t kMaxRepairBytes = 2 * 1024 * 1024;
    static constexpr std::uint64_t kMaxPackets = 32'768;
    static constexpr std::uint32_t kFailureLimit = 3;  ///< consecutive failures

    /// Calls abort(). A thread that is still blocked in a send ends on its own.
    ~VideoPacer();
    VideoPacer(const VideoPacer&) = delete;
    VideoPacer& operator=(const VideoPacer&) = delete;

    enum class Submitted { Queued, OverBudget, Gone };
    /// Queues a newly encoded frame (`fresh`), or repairs, which are sent first and have a separate budget. A
    /// batch that isn't queued is dropped.
    Submitted submit(PacketBatch batch, const base::SocketAddress& destination, bool fresh);
    /// Drops all repairs that aren't sent yet.
    void discard_repairs();
    /// Returns how many bytes aren't sent yet, including repairs.
    std::uint64_t queued_bytes() const;
    /// Returns how many bytes of new frames aren't sent yet.
    std::uint64_t queued_fresh_bytes() const;
    /// Returns a large burst after which a probe should be sent, if there is one. Each burst wakes the waker.
    std::optional<Burst> take_burst();
    void set_waker(std::shared_ptr<const base::Waker> waker);
    /// Sets the sending rate. As long as the bandwidth is unknown, only a part of a large frame is sent, and
    /// the rest waits for the answer to a probe, because a slow network would lose most of it.
    void set_pace(std::uint64_t bytes_per_second, bool bandwidth_known = true);
    /// Returns how many bytes of repairs submit() would accept now.
    std::uint64_t repair_budget() const;

    /// Returns true if kFailureLimit sends in a row have failed. Nothing is sent after that.
    bool failed() const;

    /// Stops sending. Blocks for up to half a second until the thread has ended. Returns false if it is still
    /// running.
    bool abort();
    /// Like abort(), but first blocks for up to two seconds to send what is queued.
    bool shutdown();

    /// Statistics since the last call.
    struct Totals {
        std::uint64_t frames_sent = 0;
        std::uint64_t frames_failed = 0;  ///< at least one packet couldn't be sent
        std::uint64_t bytes_sent = 0;
        std::uint64_t slept_us = 0;
    };
    Totals take_totals();

 private:
    friend std::expected<std::unique_ptr<VideoPacer>, std::string> spawn_video_pacer(const HostSocket&);
    struct Shared;

    VideoPacer(std::shared_ptr<Shared> shared, base::Thread thread);
    static void run(Shared& shared, HostSender sender, std::stop_token stop);

    std::shared_ptr<Shared> shared_;
    base::Thread thread_;
};

/// Starts a pacer that uses the same connection as `listener`. Errors are messages for the log.
std::expected<std::unique_ptr<VideoPacer>, std::string> spawn_video_pacer(const HostSocket& listener);

}  // namespace quillomar::host

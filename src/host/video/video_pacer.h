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
#include "host/link/host_socket.h"
#include "host/link/pacing_schedule.h"
#include "host/link/packet_batch.h"
#include "host/link/road_estimate.h"

namespace quillomar::host {

/// Sends a session's video on a thread of its own, as fast as the road allows, so that the stream loop never
/// waits for the network. Large pictures are spread in time, so that they don't leave as one burst.
class VideoPacer {
 public:
    static constexpr std::uint64_t kMostBytes = 32 * 1024 * 1024;
    static constexpr std::uint64_t kMostRepairBytes = 2 * 1024 * 1024;
    static constexpr std::uint64_t kMostPackets = 32'768;
    static constexpr std::uint32_t kFailureLimit = 3;  ///< in a row

    /// Aborts; a thread that is still inside a send ends by itself.
    ~VideoPacer();
    VideoPacer(const VideoPacer&) = delete;
    VideoPacer& operator=(const VideoPacer&) = delete;

    enum class Submitted { Queued, OverBudget, Gone };
    /// Queues a newly encoded frame (`fresh`), or repairs, which overtake it and have a budget of their own.
    /// A batch that is not queued is dropped.
    Submitted submit(PacketBatch batch, const base::SocketAddress& destination, bool fresh);
    /// Returns how many bytes aren't sent yet, including repairs.
    std::uint64_t queued_bytes() const;
    /// Returns how many bytes of new frames aren't sent yet.
    std::uint64_t queued_fresh_bytes() const;
    /// A large picture that has just left. Each wakes the waker.
    std::optional<Burst> take_burst();
    void wakes(std::shared_ptr<const base::Waker> waker);
    /// How fast to send from now on. Until the road is known, a large picture waits half-way for the answer
    /// to a probe: a slow road would lose most of it.
    void set_pace(std::uint64_t bytes_per_second, bool road_known = true);
    /// How many bytes of repairs submit() would take now.
    std::uint64_t repair_budget() const;

    /// True once so many sends in a row have failed that it gave up.
    bool failed() const;

    /// Sends nothing more, and waits up to half a second for the thread; whether it has ended.
    bool abort();
    /// The same, but first lets it send what is queued, for up to two seconds.
    bool shutdown();

    /// What it has done since the last call.
    struct Totals {
        std::uint64_t frames_sent = 0;
        std::uint64_t frames_failed = 0;  ///< of which at least one packet could not be sent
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

/// Starts a pacer that sends where the listener does. The error is a text for the log.
std::expected<std::unique_ptr<VideoPacer>, std::string> spawn_video_pacer(const HostSocket& listener);

}  // namespace quillomar::host

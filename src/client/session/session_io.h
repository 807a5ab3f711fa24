#pragma once

#include <expected>
#include <functional>
#include <memory>

#include "base/suspension.h"
#include "base/thread.h"
#include "client/session/control_messages.h"
#include "client/video/video_receive.h"

namespace quillomar::client {

/// Runs the receiving side of a session: decrypts all frames, passes them to the components that handle them,
/// and ends the session if the host is silent for too long. Sends only through the arbiter. Blocks only to
/// wait for the network.
class SessionIoOwner {
 public:
    struct Setup {
        std::unique_ptr<transport::FrameTransport> transport;
        transport::ChannelCipher to_controller;
        OutboundArbiter outbound;
        std::shared_ptr<SessionState> state;
        std::shared_ptr<DecodeJobs> jobs;
        std::shared_ptr<DecodedFrameResults> results;

        Duration downlink_silence_limit = 10s;
        Duration video_stall_after = 4s;
        std::function<Duration()> time_suspended = base::time_suspended;
    };

    /// Runs the loop on its own thread until the session ends.
    static std::expected<base::Thread, transport::ConnectError> spawn(Setup setup);
    ~SessionIoOwner();

 private:
    SessionIoOwner(Setup setup, base::Waker decoded);
    void run();

    void tick(Instant now);
    void wake_up(Duration slept, Instant now);
    Duration round_trip() const;
    void retransmit_input(Instant now);
    void watch_downlink(Instant now);
    void watch_addresses(Instant now);
    void publish_stats(Instant now);
    void keep_alive(Instant now);
    void repeat_requests(Instant now);

    /// Returns false if the connection has failed.
    bool receive(Instant now);
    void wait_for_more(Instant now);
    /// Returns true if the user has ended the session, and the host has acknowledged all input or no longer
    /// responds.
    bool may_close(Instant now) const;
    void route(Instant now);
    bool open_frame(Instant now);
    bool host_accepted() const { return setup_.state->verdict == HostVerdict::Accepted; }
    void send_close();

    Setup setup_;
    const std::stop_token closing_ = setup_.state->closing.get_token();
    const std::shared_ptr<base::Waker> decoded_;  ///< signals new video frames
    const Instant started_at_ = base::monotonic_now();
    VideoRuntimeCounters counters_{started_at_};
    ControlMessages control_;
    VideoRequests requests_;
    DecodeResultHandler decode_results_;
    VideoReceive video_;

    protocol::Frame frame_;  ///< reused to avoid allocations
    Instant last_tick_at_ = started_at_;
    Duration suspended_ = setup_.time_suspended();  ///< total time of suspension at the last tick
    Instant last_downlink_at_ = started_at_;        ///< time of the last authenticated frame
    Instant last_stall_at_ = started_at_;
    Instant host_busy_at_;  ///< last time when the host has reported that it can't answer yet

    Instant addresses_checked_at_;
    std::optional<transport::SourceAddresses> addresses_ = setup_.transport->source_addresses();
    std::optional<Instant> addresses_changed_at_;  ///< set until the host has answered a ping since then
};

}  // namespace quillomar::client

#pragma once

#include <expected>
#include <functional>
#include <memory>

#include "base/suspension.h"
#include "base/thread.h"
#include "client/live/control_messages.h"
#include "client/video/video_receive.h"

namespace quillomar::client {

/// Owns the receiving side of a session: opens every frame of the host, hands it to the part that takes it,
/// and ends the session when the host falls silent. It sends only by way of the arbiter and never waits for
/// anyone but the network.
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

    /// Runs the loop on a thread of its own until the session ends.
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
    void publish_stats(Instant now);
    void keep_alive(Instant now);
    void repeat_wishes(Instant now);

    /// False when the connection has failed.
    bool receive(Instant now);
    void wait_for_more(Instant now);
    /// The person has ended the session, and what was typed before has arrived, or had its time.
    bool may_leave(Instant now);
    void route(Instant now);
    bool open_frame(Instant now);
    bool host_accepted() const { return at_.state->verdict == HostVerdict::Accepted; }
    void say_goodbye();

    Setup at_;
    const std::stop_token closing_ = at_.state->closing.get_token();
    const std::shared_ptr<base::Waker> decoded_;  ///< tells of new pictures
    const Instant started_at_ = base::monotonic_now();
    VideoRuntimeCounters counters_{started_at_};
    ControlMessages control_;
    VideoRequests requests_;
    DecodedFrameDrain drain_;
    VideoReceive video_;

    protocol::Frame frame_;  ///< its memory is used again for each one
    Instant last_tick_at_ = started_at_;
    Duration suspended_ = at_.time_suspended();  ///< at the last tick
    Instant last_downlink_at_ = started_at_;     ///< of a genuine frame
    Instant last_stall_at_ = started_at_;
    std::optional<Instant> closed_at_;  ///< by the person
};

}  // namespace quillomar::client

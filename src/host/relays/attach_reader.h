#pragma once

#include "base/rate_limited_log.h"
#include "host/relays/attach_context.h"
#include "host/relays/attach_stream.h"
#include "host/relays/pop_entry.h"
#include "host/session/controller_worker.h"

namespace quillomar::host {

/// Serves one TCP connection to a relay: admits a controller, starts its session, and forwards its frames.
/// After a session or a failed attempt, the next controller can use the same connection.
class AttachReader {
 public:
    AttachReader(PopEntry pop, const AttachContext& context, std::shared_ptr<AttachStream> stream,
                 std::shared_ptr<AttachDeadline> deadline);

    /// Blocks until the connection ends. Errors are messages for the log.
    Outcome<std::string> run();

 private:
    enum class Next { Continue, End };
    using Step = std::expected<Next, std::string>;
    struct Session {
        std::shared_ptr<RouterInbox> inbox;
        ControllerWorker worker;
    };

    Step serve();
    Step on_frame(protocol::Frame frame);
    Step on_frame_without_session(protocol::Frame frame, Instant now);
    Step begin_session(protocol::Frame client_hello, Instant now);
    Outcome<std::string> forward(protocol::Frame frame);
    Outcome<std::string> send_retry(const protocol::Frame& client_hello, Bytes payload, Instant now);
    Outcome<std::string> on_material_ack(const protocol::Frame& frame, Instant now);
    /// If the session has ended, joins its thread and returns the frames that it hasn't read.
    std::vector<protocol::Frame> take_unread_frames();
    void end_session();

    const PopEntry pop_;
    const base::SocketAddress relay_;  ///< source address of all frames on this connection
    const std::shared_ptr<AttachStream> stream_;
    const std::shared_ptr<AttachDeadline> deadline_;
    const std::shared_ptr<AdmissionMaterialTable> materials_;
    const std::stop_token end_;
    const std::shared_ptr<TcpOutbox> outbox_ = std::make_shared<TcpOutbox>();
    const std::shared_ptr<const base::Waker> session_ended_ = std::make_shared<const base::Waker>();

    SessionStartContext context_;
    std::optional<TcpOutboxSender> sender_;
    std::optional<Session> session_;
    /// Frames that arrived after the session had closed its inbox.
    std::vector<protocol::Frame> late_frames_;
    std::uint32_t attempts_ = 0;
    Instant first_attempt_, last_attempt_;
    base::RateLimitedLog unauthenticated_log_{"daemon"};
};

}  // namespace quillomar::host

#pragma once

#include "host/link/attach_deadline.h"
#include "host/relays/attach_stream.h"

namespace quillomar::host {

/// Sends the frames of sessions over a TCP connection to a relay. Sends keepalives while there is no session.
class AttachWriter {
 public:
    AttachWriter(std::string region, std::uint64_t connection_id, std::shared_ptr<const AttachStream> stream,
                 std::shared_ptr<TcpOutbox> outbox, std::shared_ptr<AttachDeadline> deadline);

    /// Blocks until the outbox is abandoned or an error occurs. Closes the connection after an error.
    void run();

 private:
    Outcome<std::string> write_all();
    Outcome<std::string> write(ByteView frame);
    Outcome<std::string> on_idle();

    const std::string name_;  ///< region and connection id, for log lines
    const std::uint64_t connection_id_;
    const std::shared_ptr<const AttachStream> stream_;
    const std::shared_ptr<TcpOutbox> outbox_;
    const std::shared_ptr<AttachDeadline> deadline_;
};

}  // namespace quillomar::host

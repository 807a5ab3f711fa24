#pragma once

#include "host/link/attach_deadline.h"
#include "host/relays/attach_stream.h"

namespace quillomar::host {

/// Writes what the sessions on a relay's TCP connection have for their controllers, and keeps the connection
/// alive while there is none.
class AttachWriter {
 public:
    AttachWriter(std::string region, std::uint64_t connection_id, std::shared_ptr<const AttachStream> stream,
                 std::shared_ptr<TcpOutbox> outbox, std::shared_ptr<AttachDeadline> deadline);

    /// Until the outbox is abandoned, or something fails; then the connection is closed.
    void run();

 private:
    Outcome<std::string> write_all();
    Outcome<std::string> write(ByteView frame);
    Outcome<std::string> on_idle();

    const std::string name_;  ///< of the connection, in log lines
    const std::uint64_t connection_id_;
    const std::shared_ptr<const AttachStream> stream_;
    const std::shared_ptr<TcpOutbox> outbox_;
    const std::shared_ptr<AttachDeadline> deadline_;
};

}  // namespace quillomar::host

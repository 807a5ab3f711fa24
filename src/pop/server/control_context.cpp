/*
 * Sends control answers through the shared UDP socket; a failed send is only logged, and the
 * caller gets no result.
 */
#include "pop/server/control_context.h"

#include "pop/request_logs.h"

namespace quillomar::pop {

void ControlContext::answer(std::string_view what, ByteView datagram,
                            const base::SocketAddress& target) const {
    if (const auto sent = socket.send_to(datagram, target); !sent) {
        refused_log.line("{} to {} dropped: {}\n", what, target.text(), sent.error().message());
    }
}

}  // namespace quillomar::pop

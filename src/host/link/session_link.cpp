#include "host/link/session_link.h"

#include <fmt/format.h>

#include <thread>

namespace quillomar::host {

Outcome<transport::SessionError> SessionLink::seal(protocol::Frame& frame) {
    frame.connection_id = connection_id;
    frame.session_marker = protocol::Frame::kMarkerV2;
    frame.seq = send.next_send_seq(frame.channel);
    return send.encrypt_frame(frame);
}

bool SessionLink::open(protocol::Frame& frame) {
    const auto opened = receive.decrypt_frame(frame);
    if (!opened && unauthenticated_log.allows_line(base::monotonic_now())) {
        fmt::print(stderr, "    [session] ignoring undecryptable {}: {}\n", base::debug(frame.payload_type),
                   base::debug(opened.error()));
    }
    return opened.has_value();
}

Outcome<std::string> SessionLink::send_frame(protocol::Frame& frame, std::string_view what) {
    if (auto sealed = seal(frame); !sealed) {
        return fail(fmt::format("encrypt {}: {}", what, base::debug(sealed.error())));
    }
    if (auto sent = listener.send_frame(frame, peer); !sent) {
        return fail(fmt::format("send {}: {}", what, base::debug(sent.error())));
    }
    return {};
}

void SessionLink::resend_last_message(const protocol::Frame& sealed) {
    if (listener.reliable_ordered()) return;
    for (int copy = 0; copy < 2; ++copy) {
        std::this_thread::sleep_for(20ms);
        (void)listener.send_frame(sealed, peer);
    }
}

}  // namespace quillomar::host

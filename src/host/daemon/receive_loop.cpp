#include "host/daemon/receive_loop.h"

#include <fmt/format.h>

#include <algorithm>
#include <iterator>
#include <thread>

#include "host/session/unencrypted_link.h"
#include "protocol/control/control_close.h"

namespace quillomar::host {
namespace {

using protocol::Frame;
using protocol::PayloadType;

constexpr Duration kMaxWait = 200ms;  // maximum delay until the loop notices that a session has ended
constexpr Duration kShutdownTimeout = 2s;

}  // namespace

ReceiveLoop::ReceiveLoop(HostSocket listener, ControllerRouter router, SessionStartContext session,
                         std::unique_ptr<HostServices> services)
    : listener_(std::move(listener)),
      router_(std::move(router)),
      session_(std::move(session)),
      services_(std::move(services)) {
    session_.events->set_waker(events_waker_);
}

void ReceiveLoop::serve_next() {
    (void)base::wait_for_input({listener_.udp_socket()->fd(), events_waker_->fd()},
                               base::monotonic_now() + kMaxWait);
    events_waker_->clear();
    const Instant now = base::monotonic_now();
    auto received = listener_.recv_frame(now);
    // Update the sessions first, because they decide where the frame goes.
    for (ReceivedFrame& hello : process_session_events(now)) dispatch(std::move(hello), now);
    if (received) dispatch(*std::move(received), now);
    session_.encoders->release_expired(now);
    if (services_) services_->tick(now);
}

void ReceiveLoop::end_sessions() {
    workers_.close();
    const Instant deadline = base::monotonic_now() + kShutdownTimeout;
    if (services_) services_->end_sessions(deadline);
    while (!workers_.empty() && base::monotonic_now() < deadline) {
        process_session_events(base::monotonic_now());
        std::this_thread::sleep_for(5ms);
    }
}

std::vector<ReceivedFrame> ReceiveLoop::process_session_events(Instant now) {
    // Remove ended sessions first, so that their last events aren't attributed to new sessions from the same
    // address.
    auto [ended, unread] = workers_.remove_ended(unauthenticated_log_, now);
    while (const auto event = session_.events->try_recv()) {
        router_.handle_worker_event(*event, now);
        const auto* ending = std::get_if<worker_event::Ending>(&*event);
        if (ending) std::ranges::move(workers_.take_unread(ending->worker), std::back_inserter(unread));
    }
    for (const auto& worker : ended) router_.forget_session(worker, now);
    std::erase_if(unread, [](const ReceivedFrame& received) {
        return received.frame.payload_type != PayloadType::HsClientHello;
    });
    return std::move(unread);
}

void ReceiveLoop::dispatch(ReceivedFrame received, Instant now) {
    if (services_ && services_->handle_relay_frame(received, now)) return;
    const Frame& frame = received.frame;
    if (frame.payload_type == PayloadType::HsClientHello && frame.payload.size() < kMinClientHelloSize) {
        if (!unauthenticated_log_.allows_line(now)) return;
        fmt::print(stderr, "[daemon] short ClientHello from {} dropped before worker spawn: {} bytes\n",
                   received.source.text(), frame.payload.size());
        return;
    }
    const auto outcome = router_.route_frame(frame, received.source, now);
    std::visit([&](const auto& decided) { carry_out(decided, received, now); }, outcome);
}

void ReceiveLoop::carry_out(const intake::Route& route, ReceivedFrame& received, Instant) {
    if (route.reconnect) {
        fmt::print(stderr,
                   "[daemon] reconnect ClientHello from {} signed by the session's own controller key; "
                   "routing to active session {} for authenticated replacement\n",
                   received.source.text(), route.worker.text());
    }
    workers_.forward_to_worker(route.worker, std::move(received));
}

void ReceiveLoop::carry_out(const intake::Drop& drop, ReceivedFrame& received, Instant now) {
    if (received.frame.payload_type != PayloadType::HsClientHello || !unauthenticated_log_.allows_line(now))
        return;
    fmt::print(stderr, "[daemon] ClientHello from {} dropped: {}\n", received.source.text(), drop.reason);
}

void ReceiveLoop::carry_out(const intake::Retry& retry, ReceivedFrame& received, Instant now) {
    Frame cookie;
    cookie.connection_id = received.frame.connection_id;
    cookie.payload_type = PayloadType::HsHelloRetryCookie;
    cookie.payload = retry.payload;
    const auto sent = listener_.send_frame(cookie, received.source);
    if (sent || !unauthenticated_log_.allows_line(now)) return;
    fmt::print(stderr, "[daemon] retry cookie send_frame failed to {}: {}\n", received.source.text(),
               base::debug(sent.error()));
}

void ReceiveLoop::carry_out(const intake::Refuse& refuse, ReceivedFrame& received, Instant now) {
    if (refuse.notice) {
        const Frame notice = control_close_frame(received.frame.connection_id,
                                                 {protocol::ControlCloseBody::kHostBusy, std::nullopt});
        (void)listener_.send_frame(notice, received.source);
    }
    if (!unauthenticated_log_.allows_line(now)) return;
    fmt::print(stderr, "[daemon] new controller from {} rejected: {}{}\n", received.source.text(),
               refuse.reason,
               refuse.notice ? "" : " (no plaintext notice: address belongs to the live session)");
}

/// Logs nothing. The session does so once its controller is admitted or refused.
void ReceiveLoop::carry_out(const intake::Spawn& spawn, ReceivedFrame& received, Instant now) {
    if (spawn.replaced) workers_.close(*spawn.replaced);
    router_.register_session(received.source, spawn, now);
    workers_.spawn(listener_.udp_socket(), std::move(received), session_);
}

}  // namespace quillomar::host

#include "client/session/session_io.h"

#include <fmt/format.h>

#include <algorithm>

#include "client/session/command_sender.h"
#include "transport/connection_diagnostics.h"

namespace quillomar::client {
namespace {

using protocol::Channel;
using protocol::Frame;
using protocol::PayloadType;
using transport::diagnostic_event;

constexpr Duration kTick = 25ms;
constexpr Duration kNoWait = 1ns;
constexpr Duration kSuspendedAfter = 2s;
constexpr Duration kHostTimeout = 30s;  // hosts end a session if the controller is silent for this long
constexpr Duration kKeepaliveEvery = 10s;
constexpr Duration kFirstKeepaliveAfter = 1s;  // its echo is used to measure the round-trip time
constexpr Duration kStallEvery = 1s;
constexpr Duration kAddressCheckInterval = 250ms;
constexpr Duration kAnswerAfterChange = 2500ms;  // busy hosts report within 2 s that they are busy
constexpr Duration kAssumedRoundTrip = 100ms;
constexpr Duration kMaxSilenceAtEnd = 3s;  // even idle hosts send a probe every second
constexpr std::size_t kRetransmitAtOnce = 8;
constexpr Duration kFlushTimeout = 500ms;

}  // namespace

std::expected<base::Thread, transport::ConnectError> SessionIoOwner::spawn(Setup setup) {
    auto decoded = base::Waker::create();
    if (!decoded) return fail(transport::connect_error::Io{decoded.error()});
    std::unique_ptr<SessionIoOwner> owner(new SessionIoOwner(std::move(setup), *std::move(decoded)));
    auto thread = base::Thread::start("quillomar-session-io", [owner = std::move(owner)] { owner->run(); });
    if (!thread) return fail(transport::connect_error::Io{thread.error()});
    return *std::move(thread);
}

SessionIoOwner::SessionIoOwner(Setup setup, base::Waker decoded)
    : setup_(std::move(setup)),
      decoded_(std::make_shared<base::Waker>(std::move(decoded))),
      control_(setup_.state, setup_.outbound, counters_),
      requests_(setup_.state->video, setup_.outbound, counters_),
      decode_results_(setup_.state->video, counters_, requests_, setup_.results),
      video_({.outbound = setup_.outbound,
              .cursor = control_.cursor(),
              .display = control_.display(),
              .over_tcp_relay = setup_.state->video.over_tcp_relay,
              .counters = counters_,
              .requests = requests_,
              .decode_results = decode_results_,
              .jobs = setup_.jobs}) {
    setup_.results->set_waker(decoded_);
}

SessionIoOwner::~SessionIoOwner() {
    setup_.state->inbound.change([](SessionInboundState& state) { state.session_ended = true; });
    setup_.state->audio.end_session();
    setup_.state->files->end_session();
    setup_.jobs->close();
    // Queued messages are sent first, unless the stream is blocked.
    if (!setup_.outbound.finish(base::monotonic_now() + kFlushTimeout)) setup_.transport->shut_down();
}

void SessionIoOwner::run() {
    while (true) {
        const Instant now = base::monotonic_now();
        video_.tick(now);
        if (now - last_tick_at_ >= kTick) tick(now);
        const bool ended =
            setup_.state->inbound.read([](const SessionInboundState& state) { return state.session_ended; });
        if (ended || may_close(now)) {
            send_close();
            break;
        }
        if (!receive(now)) break;
    }
}

bool SessionIoOwner::may_close(Instant now) const {
    if (!closing_.stop_requested()) return false;
    return now - last_downlink_at_ >= kMaxSilenceAtEnd ||
           setup_.state->input.read([](const InputPendingWindow& window) { return window.empty(); });
}

void SessionIoOwner::tick(Instant now) {
    const Duration suspended = setup_.time_suspended();
    const Duration slept = now - last_tick_at_ + suspended - std::exchange(suspended_, suspended);
    if (slept >= kSuspendedAfter) wake_up(slept, now);
    last_tick_at_ = now;
    retransmit_input(now);
    watch_downlink(now);
    watch_addresses(now);
    keep_alive(now);
    repeat_requests(now);
    setup_.state->clipboard.tick(now);
    if (host_accepted()) setup_.state->clipboard.request_capabilities(now);
    publish_stats(now);
}

/// Handles a suspension of the process or of the whole computer.
void SessionIoOwner::wake_up(Duration slept, Instant now) {
    last_downlink_at_ = now;
    setup_.state->input.change([&](InputPendingWindow& window) { window.resume(now); });
    if (slept >= kHostTimeout) setup_.state->end(link_loss::DownlinkSilent{slept});
}

Duration SessionIoOwner::round_trip() const {
    return control_.smoothed_round_trip().value_or(kAssumedRoundTrip);
}

void SessionIoOwner::retransmit_input(Instant now) {
    bool exhausted = false;
    const auto due = setup_.state->input.change([&](InputPendingWindow& window) {
        exhausted = window.has_timed_out(now);
        return exhausted ? std::vector<InputPendingWindow::Retransmit>()
                         : window.due_for_retransmit(now, round_trip(), kRetransmitAtOnce);
    });
    if (exhausted) return setup_.state->end(link_loss::InputUnacknowledged{});
    for (const InputPendingWindow::Retransmit& event : due) {
        (void)setup_.outbound.send(OutboundLane::Control, input_command(event.payload, event.timestamp_us));
    }
}

void SessionIoOwner::watch_downlink(Instant now) {
    const Duration silence = now - last_downlink_at_;
    if (silence < setup_.downlink_silence_limit) return;
    const auto silence_ms = std::chrono::duration_cast<std::chrono::milliseconds>(silence).count();
    diagnostic_event("[09]", "session_downlink_silent", {{"silence_ms", std::to_string(silence_ms)}});
    setup_.state->end(link_loss::DownlinkSilent{silence});
}

/// If this computer's addresses have changed, for example because a VPN was turned on, its frames may no
/// longer reach the host. Sends pings to find that out, and ends the session if the host doesn't answer them.
/// The host's own frames may still arrive.
void SessionIoOwner::watch_addresses(Instant now) {
    if (now - addresses_checked_at_ < kAddressCheckInterval) return;
    addresses_checked_at_ = now;
    const auto addresses = setup_.transport->source_addresses();
    if (addresses && addresses != addresses_) {
        if (addresses_) addresses_changed_at_ = now;
        addresses_ = addresses;
    }
    if (!addresses_changed_at_) return;
    const std::string ping =
        fmt::format("address-changed-{}", addresses_changed_at_->time_since_epoch().count());
    const bool answered = setup_.state->inbound.read([&](const SessionInboundState& state) {
        return state.last_ping_payload && text_of(*state.last_ping_payload) == ping;
    });
    if (answered) return addresses_changed_at_.reset();
    if (now - std::max(*addresses_changed_at_, host_busy_at_) >= kAnswerAfterChange + 2 * round_trip())
        return setup_.state->end(link_loss::Other{"this computer's address has changed"});
    (void)setup_.outbound.send(OutboundLane::Control, {.payload_type = PayloadType::ControlPing,
                                                       .payload = to_bytes(bytes_of(ping)),
                                                       .timestamp_us = base::unix_time_us()});
}

void SessionIoOwner::publish_stats(Instant now) {
    VideoRuntimeStats stats = video_.stats(now);
    const auto first_round_trip = setup_.state->inbound.change([&](SessionInboundState& state) {
        state.stats = std::move(stats);
        state.last_downlink_at = last_downlink_at_;
        return std::exchange(state.first_round_trip, std::nullopt);
    });
    if (first_round_trip) control_.record_round_trip(*first_round_trip);
}

bool SessionIoOwner::receive(Instant now) {
    const auto received = setup_.transport->recv_frame_with_timeout(frame_, kNoWait);
    if (!received) {
        const std::string error = transport::message(received.error());
        diagnostic_event("[09]", "session_io_owner_stopped", {{"error", error}});
        setup_.state->end(link_loss::Other{error});
        return false;
    }
    if (!*received) {
        wait_for_more(now);
        return true;
    }
    route(now);
    return true;
}

void SessionIoOwner::wait_for_more(Instant now) {
    (void)base::wait_for_input({setup_.transport->input_fd(), decoded_->fd()},
                               now + std::min(kTick, video_.timeout()),
                               closing_.stop_requested() ? std::stop_token() : closing_);
    decoded_->clear();
}

void SessionIoOwner::keep_alive(Instant now) {
    const Duration keepalive_after =
        counters_.counts.keepalives_sent == 0 ? kFirstKeepaliveAfter : kKeepaliveEvery;
    if (now - control_.last_keepalive_at() >= keepalive_after &&
        !control_.send_uplink_keepalive("periodic", now)) {
        return;
    }
    if (now - counters_.last_video_at.value_or(started_at_) < setup_.video_stall_after ||
        now - last_stall_at_ < kStallEvery) {
        return;
    }
    last_stall_at_ = now;
    ++counters_.counts.downlink_stalls;
    if (!control_.send_uplink_keepalive("downlink-stall", now)) return;
    if (!setup_.state->video.over_tcp_relay) (void)requests_.send_keyframe_request("downlink-stall", now);
}

void SessionIoOwner::repeat_requests(Instant now) {
    if (setup_.state->video.over_tcp_relay) return;
    const auto repeat = [&](base::Guarded<RetransmittedRequest>& request, PayloadType type) {
        auto payload = request.change(
            [&](RetransmittedRequest& sent) { return sent.due(now, round_trip(), last_downlink_at_); });
        if (!payload) return;
        (void)setup_.outbound.send(
            OutboundLane::Control,
            {.payload_type = type, .payload = *std::move(payload), .timestamp_us = base::unix_time_us()});
    };
    repeat(setup_.state->video.sent_options, PayloadType::ControlVideoOptions);
    repeat(setup_.state->sent_resolution, PayloadType::ControlSetDisplayResolution);
}

/// Decrypts the frame. Only authenticated frames prove that the host is still connected.
bool SessionIoOwner::open_frame(Instant now) {
    if (!setup_.to_controller.decrypt_frame(frame_)) return false;
    if (frame_.channel != Channel::Input) last_downlink_at_ = now;
    return true;
}

void SessionIoOwner::route(Instant now) {
    if ((frame_.flags & protocol::Frame::kFlagEncrypted) == 0) return;
    if (frame_.channel == Channel::Video) video_.on_packet(frame_, now);
    if (!open_frame(now)) return;

    const PayloadType type = frame_.payload_type;
    switch (frame_.channel) {
        case Channel::Control: return control_.on_frame(frame_, now);
        case Channel::Video: return video_.on_frame(frame_, now);
        case Channel::Audio:
            if (type != PayloadType::AudioOpus) return;
            return setup_.state->audio.on_payload(frame_.payload, host_accepted());
        case Channel::Input:
            if (type == PayloadType::InputAck) control_.on_input_ack(frame_.payload, now);
            return;
        case Channel::File:
            if (frame_.stream_id != Frame::kFileStream) return;
            // Hosts send this while they are busy with a video frame.
            if (type == PayloadType::ControlPing && !closing_.stop_requested()) {
                host_busy_at_ = now;
                setup_.state->input.change([&](InputPendingWindow& window) { window.host_is_busy(now); });
            }
            if (type < PayloadType::FileOpen || type > PayloadType::FileDigest) return;
            return setup_.state->files->on_payload(type, frame_.payload);
    }
}

/// Notifies the host several times. If a single message got lost, the host would keep the session.
void SessionIoOwner::send_close() {
    constexpr int kTimes = 3;
    constexpr Duration kInterval = 20ms;
    for (int i = 0; i < kTimes; ++i) {
        if (i > 0) std::this_thread::sleep_for(kInterval);
        if (!setup_.outbound.send(OutboundLane::Control, close_command(setup_.state->close_code))) return;
    }
}

}  // namespace quillomar::client

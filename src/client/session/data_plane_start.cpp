#include <algorithm>
#include <limits>

#include "client/session/session.h"
#include "client/video/video_requests.h"
#include "transport/connection_diagnostics.h"

namespace quillomar::client {
namespace {

using protocol::PayloadType;
using transport::ConnectError;
using transport::diagnostic_event;
using transport::connect_error::Protocol;

constexpr std::string_view kReadyPing = "quillomar-data-plane-ready-v1";
constexpr std::string_view kEndedEarly = "session closed before the host version check completed";
constexpr int kPings = 5;
constexpr Duration kPingTimeout = 700ms;
constexpr Duration kRepeatHintAfter = 250ms;
constexpr Duration kVersionTimeout = 5s;

std::uint32_t doubled(std::uint32_t length) {
    return static_cast<std::uint32_t>(
        std::min<std::uint64_t>(2 * std::uint64_t{length}, std::numeric_limits<std::uint32_t>::max()));
}

}  // namespace

std::expected<protocol::AckBody, ConnectError> Session::start_data_plane(std::uint32_t logical_width,
                                                                         std::uint32_t logical_height,
                                                                         const HostFloorPolicy& policy,
                                                                         Duration timeout) {
    const Instant deadline = base::monotonic_now() + timeout;
    diagnostic_event("[09]", "data_plane_start",
                     {{"logical_width", std::to_string(logical_width)},
                      {"logical_height", std::to_string(logical_height)}});
    HostInfoProbe probe;
    // Sent together, so that the first video frame already has the right codec.
    const auto send_hint = [&]() -> Result {
        TRY_DO(send_initial_display_hint(logical_width, logical_height));
        TRY_DO(change_video_options(outbound_, state_->video, [](protocol::VideoOptionsBody&) {}));
        return {};
    };
    if (const Result answered = ping_inner(bytes_of(kReadyPing), probe, send_hint); !answered)
        return fail(start_failure(answered.error()));

    const Instant version_deadline = base::monotonic_now() + kVersionTimeout;
    const auto version_needed_by = policy.enforce ? std::optional(version_deadline) : std::nullopt;
    const auto ack = wait_for_host(send_hint, probe, deadline, version_needed_by);
    if (!ack) return fail(start_failure(ack.error()));
    const auto status = probe.status(base::monotonic_now());
    if (status) {
        const HostVersionCheck check(*status, probe.info(), policy);
        record_host_version_check(host_id_, check);
        if (check.decision == HostVersionDecision::Refuse) return fail(refuse_host(check));
    }
    state_->verdict = HostVerdict::Accepted;
    if (!status) {
        spawn_background_host_version_check(probe, policy, outbound_, state_, host_id_, version_deadline);
    }
    return ack;
}

/// Returns the reason why the session hasn't started. If the host closes it, the next message can't be sent,
/// but that error isn't the reason.
ConnectError Session::start_failure(ConnectError error) const {
    const auto end = state_->inbound.read([](const auto& inbound) { return inbound.end_reason; });
    const auto* const closed = end ? std::get_if<link_loss::RemoteClosed>(&*end) : nullptr;
    if (!closed) return error;
    if (closed->code == protocol::ControlCloseBody::kPasswordRequired)
        return transport::connect_error::HostAuthorizationDenied{};
    return Protocol{kEndedEarly};
}

Session::Result Session::limit_video_size(std::uint16_t long_edge) {
    TRY_DO(change_video_options(outbound_, state_->video, [&](protocol::VideoOptionsBody& options) {
        options.max_long_edge = long_edge;
    }));
    return {};
}

/// Sends pings until the host answers. The display hint is sent with each ping, so that the video starts one
/// round trip earlier. Its answer also counts as an answer to the ping, which may get lost.
Session::Result Session::ping_inner(ByteView payload, HostInfoProbe& probe,
                                    const std::function<Result()>& send_hint) {
    for (int attempt = 1; attempt <= kPings; ++attempt) {
        const Instant sent_at = base::monotonic_now();
        TRY_DO(outbound_.send(OutboundLane::Control,
                              {.payload_type = PayloadType::ControlPing, .payload = to_bytes(payload)}));
        TRY_DO(probe.request(outbound_, sent_at));
        TRY_DO(send_hint());
        diagnostic_event("[09]", "control_ping_sent", {{"attempt", std::to_string(attempt)}});

        bool answered = false;
        const bool ended =
            state_->inbound.wait_until(sent_at + kPingTimeout, [&](const SessionInboundState& inbound) {
                const auto& pong = inbound.last_ping_payload;
                answered = inbound.display_ack ||
                           (pong && std::equal(pong->begin(), pong->end(), payload.begin(), payload.end()));
                return answered || inbound.session_ended;
            });
        const Instant now = base::monotonic_now();
        if (answered) {
            const auto round_trip = std::chrono::duration_cast<std::chrono::microseconds>(now - sent_at);
            diagnostic_event(
                "[09]", "control_pong_received",
                {{"attempt", std::to_string(attempt)}, {"rtt_us", std::to_string(round_trip.count())}});
            probe.ping_answered(now);
            // Only measured for the first ping, because a late answer to it would look like a quick answer to
            // a later ping.
            if (attempt == 1) {
                state_->inbound.change(
                    [&](SessionInboundState& inbound) { inbound.first_round_trip = round_trip; });
            }
            return {};
        }
        if (ended) return fail(Protocol{kEndedEarly});
    }
    return fail(Protocol{"control ping reply not received"});
}

Session::Result Session::send_initial_display_hint(std::uint32_t logical_width,
                                                   std::uint32_t logical_height) {
    const protocol::HintBody hint{
        .hint_id = 1,
        .logical_width = logical_width,
        .logical_height = logical_height,
        .physical_width = doubled(logical_width),
        .physical_height = doubled(logical_height),
        .dpi_scale_x1000 = 2000,
        .refresh_hz = 60,
        .color_depth = 24,
        .monitor_id = "primary",
        .reason = protocol::DisplayHintReason::Initial,
    };
    auto payload = hint.encode();
    if (!payload) return fail(Protocol{"display hint encode failed"});
    TRY_DO(outbound_.send(OutboundLane::Control, {.payload_type = PayloadType::DisplayCapabilityHint,
                                                  .payload = *std::move(payload)}));
    diagnostic_event("[09]", "display_hint_sent",
                     {{"logical_width", std::to_string(logical_width)},
                      {"logical_height", std::to_string(logical_height)}});
    return {};
}

/// Blocks until the host has answered the first display hint. If `version_needed_by` is set, also waits for
/// the host's version. Repeats both requests, because datagrams may get lost.
std::expected<protocol::AckBody, ConnectError> Session::wait_for_host(
    const std::function<Result()>& send_hint, HostInfoProbe& probe, Instant deadline,
    std::optional<Instant> version_needed_by) {
    Instant hint_due = base::monotonic_now() + kRepeatHintAfter;
    std::optional<protocol::AckBody> ack;
    bool ended = false;
    auto take_replies = [&](SessionInboundState& inbound) {
        const bool is_new = (!ack && inbound.display_ack) || (ack && inbound.host_info);
        if (!ack) ack = std::exchange(inbound.display_ack, std::nullopt);
        probe.read_reply(inbound);
        ended = inbound.session_ended;
        return is_new || ended;
    };
    while (true) {
        const Instant now = base::monotonic_now();
        const bool version_known = probe.status(now).has_value();
        if (!version_known && probe.request_due(now)) TRY_DO(probe.request(outbound_, now));
        if (ack && (version_known || !version_needed_by)) return *ack;
        if (ended) return fail(Protocol{kEndedEarly});
        if (!ack && now >= deadline) return fail(Protocol{"display capability ack timeout"});
        if (!version_known && version_needed_by && now >= *version_needed_by)
            return fail(Protocol{"host version check did not complete"});
        if (!ack && now >= hint_due) {
            TRY_DO(send_hint());
            hint_due = now + kRepeatHintAfter;
        }
        state_->inbound.wait_until(now + HostInfoProbe::kStep, take_replies);
    }
}

ConnectError Session::refuse_host(const HostVersionCheck& check) {
    state_->verdict = HostVerdict::Refused;
    (void)command_sender().send(session_command::Close{protocol::ControlCloseBody::kHostBelowVersionFloor});
    state_->end(link_loss::RefusedByClient{});
    return check.refusal();
}

}  // namespace quillomar::client

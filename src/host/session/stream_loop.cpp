#include "host/session/stream_loop.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "base/poll.h"
#include "host/link/control_messages.h"
#include "protocol/control/control_close.h"
#include "protocol/control/test_delay.h"
#include "protocol/video/video_repair.h"

namespace quillomar::host {
namespace {

using protocol::Channel;
using protocol::Frame;
using protocol::PayloadType;

constexpr std::size_t kMaxFramesAtOnce = 256;  // afterwards, a video frame can be sent
constexpr Duration kMaxWait = 50ms;  // maximum delay until the loop notices that its admission has ended

std::shared_ptr<platform::Clipboard> open_clipboard(const SessionStartContext& context) {
    if (!context.open_clipboard) return nullptr;
    auto clipboard = context.open_clipboard();
    if (clipboard) return *std::move(clipboard);
    fmt::print(stderr, "    [clipboard] not shared in this session: {}\n", base::debug(clipboard.error()));
    return nullptr;
}

}  // namespace

StreamLoop::StreamLoop(AdmittedSession& session, SessionVideo& video, std::unique_ptr<VideoPacer> pacer,
                       std::unique_ptr<AudioSender> audio, std::unique_ptr<FileService> files,
                       const SessionStartContext& context)
    : session_(session),
      link_(session.link),
      video_(video),
      context_(context),
      worker_address_(session.link.peer),
      sender_(link_, std::move(pacer), context.relay_backlog_cap, base::monotonic_now()),
      statistics_(base::monotonic_now()),
      step_(link_, video_, sender_, statistics_),
      options_(link_, video_),
      audio_(std::move(audio)),
      files_(std::move(files)),
      native_resolution_(link_, video_, options_, context.display_modes),
      input_(link_, *video.source.backend),
      clipboard_(link_, session.abilities, open_clipboard(context), base::monotonic_now()),
      parts_{&input_, &clipboard_, &native_resolution_, &options_, &step_, files_.get()},
      replacement_(session, context) {
    if (audio_) parts_.push_back(audio_.get());
    link_.listener.inbox()->set_waker(link_.waker);
    video_.rebuild.set_waker(link_.waker);
}

SessionOutcome StreamLoop::run() {
    link_.last_authenticated = base::monotonic_now();
    context_.admission->record_activity(session_.ticket, link_.last_authenticated);
    StreamStep step;
    if (session_.first_options) step = options_.take(*session_.first_options, base::monotonic_now());
    while (step) step = cycle();
    SessionEnd& end = step.error();
    if (end.refuse_controller && context_.admission->is_current(session_.ticket))
        context_.admission->refuse_ended_admission(base::monotonic_now());
    if (!end.orderly) return fail(std::move(end.text));
    using protocol::ControlCloseBody;
    send_goodbye(link_, context_.is_remote_control_off() ? ControlCloseBody::kRemoteControlOff
                                                         : ControlCloseBody::kNormal);
    if (!sender_.pacer().abort()) {
        fmt::print(stderr,
                   "    [session] video pacer still inside a send at the end of the stream; its last frame "
                   "may be missing from the final [fps] counts\n");
    }
    StreamSummary summary =
        statistics_.finish(sender_.pacer().take_totals(), std::move(end.text), base::monotonic_now());
    fmt::print("    session teardown: {}; worker returned to daemon accept loop\n", summary.end_reason);
    return summary;
}

StreamStep StreamLoop::cycle() {
    Instant now = base::monotonic_now();
    statistics_.stages.enter(LoopStage::Audio, now);
    if (sender_.pacer().failed()) {
        return fail(
            SessionEnd::because(fmt::format("send failed {} consecutive times", VideoPacer::kFailureLimit)));
    }
    if (audio_) {
        audio_->limit_backlog(sender_.backlog_limit(video_));
        audio_->send_twice(sender_.should_send_audio_twice(video_.qos.bandwidth(), now));
    }
    send_probe(now);
    TRY_DO(send_pongs(now));

    statistics_.stages.enter(LoopStage::Drain, base::monotonic_now());
    TRY_DO(receive_all());

    now = base::monotonic_now();
    statistics_.stages.enter(LoopStage::Housekeeping, now);
    if (!more_waiting_) allow_files(now);
    for (SessionPart* part : parts_) TRY_DO(part->housekeeping(base::monotonic_now()));

    statistics_.stages.enter(LoopStage::CaptureWait, base::monotonic_now());
    if (!more_waiting_) wait_for_work();
    statistics_.stages.enter(LoopStage::Other, base::monotonic_now());
    return {};
}

/// Blocks until the controller has sent something, a video frame was captured, or a part of the session has
/// something to do.
void StreamLoop::wait_for_work() {
    const Instant now = base::monotonic_now();
    Instant due = std::min({video_.qos.next_due(), pongs_.next_due(), now + kMaxWait});
    for (const SessionPart* part : parts_) due = std::min(due, part->next_due());
    (void)base::wait_for_input({link_.waker->fd()}, due);
    link_.waker->clear();
    statistics_.captured_wait(base::monotonic_now() - now);
}

void StreamLoop::send_probe(Instant now) {
    const Burst burst = sender_.pacer().take_burst().value_or(Burst());
    const auto probe = video_.qos.next_probe(now, link_.listener.sent_bytes(), burst);
    set_pace();
    if (!probe) return;
    if (auto sent = send_test_delay_probe(link_, *probe); !sent) {
        fmt::print(stderr, "    [qos] test-delay probe send failed: {}\n", sent.error());
    }
}

/// Call this only if all received frames have been handled. Otherwise, an answer that has arrived while a
/// video frame was encoded would count as overdue.
void StreamLoop::allow_files(Instant now) {
    const FileAllowance files = video_.qos.file_allowance(now);
    files_->allow(files.bytes, files.path_bytes_per_second);
}

void StreamLoop::set_pace() {
    const BandwidthEstimator& bandwidth = video_.qos.bandwidth();
    sender_.pacer().set_pace(bandwidth.pace(), bandwidth.known());
}

StreamStep StreamLoop::check_alive(Instant now) {
    if (std::exchange(authenticated_frames_, link_.receive.accepted_frames()) !=
        link_.receive.accepted_frames()) {
        link_.last_authenticated = now;
        context_.admission->record_activity(session_.ticket, now);
    }
    if (!context_.admission->is_current(session_.ticket)) {
        return fail(SessionEnd::because(
            "admission no longer current (superseded by the same controller, or ended locally)"));
    }
    replacement_.drop_expired(now);
    return {};
}

/// Call this only after received frames have been handled. They may have waited while a video frame was
/// encoded.
StreamStep StreamLoop::check_active(Instant now) const {
    if (now - link_.last_authenticated < context_.inactivity_limit) return {};
    return fail(SessionEnd::because(fmt::format("controller inactive (no authenticated frame) for {}ms",
                                                context_.inactivity_limit / 1ms)));
}

StreamStep StreamLoop::receive_all() {
    for (std::size_t taken = 0; taken < kMaxFramesAtOnce; ++taken) {
        const Instant now = base::monotonic_now();
        TRY_DO(check_alive(now));
        auto received = link_.listener.recv_frame(now);
        if (received) {
            TRY_DO(dispatch(*received, now));
            continue;
        }
        more_waiting_ = false;
        if (is_poll_timeout(received.error())) return check_active(now);
        if (!link_.listener.closed()) {
            return fail(SessionEnd::because("recv failed: " + base::debug(received.error())));
        }
        return fail(SessionEnd::because("routed session channel closed"));
    }
    more_waiting_ = true;
    return check_active(base::monotonic_now());
}

StreamStep StreamLoop::dispatch(ReceivedFrame& received, Instant now) {
    Frame& frame = received.frame;
    if (frame.connection_id != link_.connection_id) return {};
    // open() would reject some of these frames. Their handlers check whether the controller has sent them.
    switch (frame.payload_type) {
        case PayloadType::HsClientHello: replacement_.on_client_hello(received, now); return {};
        case PayloadType::HsClientAuth: return on_client_auth(received, now);
        case PayloadType::AuthPassword: return on_password(frame, now);
        default: break;
    }
    if (frame.channel == Channel::File) {
        files_->receive(std::move(received));
        return {};
    }
    if (!link_.open(frame)) return {};
    return on_message(frame, received.received_at, now);
}

StreamStep StreamLoop::on_message(const Frame& message, Instant received_at, Instant now) {
    const ByteView payload = message.payload;
    switch (message.payload_type) {
        case PayloadType::InputEvent: return input_.receive(message, now);
        case PayloadType::ControlTestDelay: on_test_delay(payload, received_at); return {};
        case PayloadType::ControlClose: return on_close(payload);
        case PayloadType::ControlPing: pongs_.ping(to_bytes(payload), now); return send_pongs(now);
        case PayloadType::ControlHostInfoRequest:
            session_.answer_host_info_request(payload, "mid-stream");
            return {};
        case PayloadType::VideoRepair: return on_video_repair(payload, now);
        case PayloadType::ClipboardText: on_clipboard(payload, now); return {};
        case PayloadType::ControlVideoOptions: return options_.on_video_options(payload, received_at, now);
        case PayloadType::DisplayCapabilityHint: return options_.on_display_hint(payload, now);
        case PayloadType::ControlSetDisplayResolution:
            native_resolution_.on_set_display_resolution(payload, now);
            return {};
        default: return {};
    }
}

StreamStep StreamLoop::on_close(ByteView payload) {
    const auto code = protocol::ControlCloseBody::decode(payload).code.value_or(0xFFFF);
    input_.finish();
    return fail(SessionEnd::because(fmt::format("controller sent ControlClose code={}", code)));
}

StreamStep StreamLoop::send_pongs(Instant now) {
    while (const auto payload = pongs_.next(now)) TRY_DO(send_pong(link_, *payload, "mid-stream"));
    return {};
}

void StreamLoop::on_test_delay(ByteView payload, Instant received_at) {
    const auto reply = protocol::TestDelayBody::decode(payload);
    if (reply) {
        video_.qos.on_probe_reply(*reply, received_at);
        set_pace();
    } else {
        fmt::print(stderr, "    [qos] ignoring bad TestDelay: {}\n", base::debug(reply.error()));
    }
}

StreamStep StreamLoop::on_video_repair(ByteView payload, Instant now) {
    if (link_.listener.reliable_ordered()) return {};
    const auto nack = protocol::VideoRepairNack::decode(payload);
    if (nack) return sender_.repair(*nack, video_, now);
    fmt::print(stderr, "    [video-repair] ignoring bad NACK: {}\n", base::debug(nack.error()));
    return {};
}

void StreamLoop::on_clipboard(ByteView payload, Instant now) {
    if (auto taken = clipboard_.receive(payload, now); !taken) {
        fmt::print(stderr, "    [clipboard] remote clipboard frame not applied: {}\n", taken.error());
    }
}

/// A controller that has missed an answer of the handshake has missed the first keyframe, too.
StreamStep StreamLoop::on_password(Frame& frame, Instant now) {
    TRY(const bool missed_answer, answer_repeated_password(link_, frame));
    if (missed_answer) video_.request_keyframe(now);
    return {};
}

StreamStep StreamLoop::on_client_auth(const ReceivedFrame& received, Instant now) {
    if (session_.last_answer.resend_if_repeated(received, link_.listener)) {
        video_.request_keyframe(now);
        return {};
    }
    auto moved = replacement_.on_client_auth(received, now);
    if (!moved) return {};
    return move_session(*std::move(moved));
}

/// The controller continues with new keys, possibly from another address, and needs a keyframe.
StreamStep StreamLoop::move_session(Replacement::NewConnection moved) {
    // The controller may still be running at its old address.
    if (moved.peer != link_.peer) send_goodbye(link_);
    if (!sender_.pacer().abort()) {
        fmt::print(
            stderr,
            "    [session] old video pacer still inside a send at the replacement; it sends nothing more "
            "after it\n");
    }
    statistics_.add(sender_.pacer().take_totals());
    TRY(auto pacer, spawn_video_pacer(link_.listener));
    sender_.restart(std::move(pacer));

    link_.send = std::move(moved.sessions.send);
    link_.receive = std::move(moved.sessions.receive);
    session_.last_answer = std::move(moved.last_answer);
    if (std::exchange(link_.peer, moved.peer) != moved.peer) {
        context_.events->send(worker_event::PathConfirmed{session_.ticket.id(), worker_address_, moved.peer,
                                                          link_.connection_id});
    }
    link_.last_authenticated = base::monotonic_now();
    session_.abilities.reset();
    for (SessionPart* part : parts_) part->restart(base::monotonic_now());
    fmt::print(stderr,
               "    [session] trusted replacement ClientHello accepted for active cid={:#018x}; switched "
               "session\n",
               link_.connection_id);
    return {};
}

}  // namespace quillomar::host

#include "host/session/controller_worker.h"

#include <fmt/format.h>

#include "base/end_process.h"
#include "host/desktop/mock_backend.h"
#include "host/link/control_messages.h"
#include "host/session/display_window.h"
#include "host/session/session_handshake.h"
#include "host/session/stage_log.h"
#include "host/session/stream_loop.h"
#include "host/video/encoder_available.h"
#include "host/video/video_start.h"

namespace quillomar::host {
namespace {

void log_codecs(VideoCodec first) {
    const auto availability = [](VideoCodec codec) {
        const auto available = check_encoder_available(codec);
        return available ? "available" : available.error();
    };
    fmt::print(
        stderr,
        "    [video-encoder] session start: {} (the codec switches when the controller's video-options "
        "ask for one) | hardware H.265: {} | hardware H.264: {}\n",
        base::debug(first), availability(VideoCodec::H265), availability(VideoCodec::H264));
}

/// Returns the video that the controller has requested. If its video options haven't arrived yet, assumes
/// H.264, which most controllers request: a later change of the codec would delay the first video frame. Only
/// controllers that are known to send no options get VP9. If the controller's abilities are unknown, they may
/// be late, too.
std::expected<RebuildTarget, std::string> first_target(AdmittedSession& session, PlatformBackend& backend,
                                                       std::optional<PrimaryDisplayGeometry> display) {
    RebuildTarget target{.display = {}, .size = {}};
    TRY(target.size, negotiate_first_size(session, backend, display));
    if (display) target.display = display->id;
    if (session.first_options) {
        choose_codec(target, *session.first_options);
    } else if (!session.abilities ||
               (session.abilities->capabilities & protocol::HostInfoRequestBody::kOptionsAfterHint) != 0) {
        target.codec = default_first_target(display).codec;
    }
    return target;
}

std::expected<VideoPipeline, std::string> first_pipeline(SessionLink& link, VideoStart& start) {
    auto pipeline = start.finish();
    if (!pipeline) {
        if (const auto kind = pipeline.error().unavailable) send_capture_unavailable(link, *kind);
        return fail(std::move(pipeline).error().text);
    }
    return *std::move(pipeline);
}

std::unique_ptr<AudioSender> start_audio(SessionLink& link, PlatformBackend& backend, bool real_desktop,
                                         std::shared_ptr<AudioActivity> activity) {
    if (!audio_stream_enabled(real_desktop)) return nullptr;
    // The empty id selects the audio that the desktop plays. The other devices of a real desktop are
    // microphones.
    const AudioDeviceId device{real_desktop ? "" : std::string(MockBackend::kAudioInput)};
    return AudioSender::start(link, backend, device, std::move(activity));
}

std::expected<std::unique_ptr<FileService>, std::string> start_files(AdmittedSession& session) {
    auto access = FileAccess::from_environment(session.controller);
    if (!access) return fail("file dispatcher init: " + access.error());
    return FileService::start(session.link, *std::move(access));
}

SessionOutcome serve(HostSocket& listener, AdmittedSession& session,
                     const std::shared_ptr<PlatformBackend>& backend, const SessionStartContext& context) {
    const auto awake = context.keep_awake ? context.keep_awake() : nullptr;
    const auto notice = context.announce ? context.announce(session.controller) : nullptr;

    // The display may have changed during the handshake, because typing a password takes time.
    const auto display = primary_display_geometry(*backend);
    const auto start_video = [&](const RebuildTarget& target) {
        const QosController qos(target.size, base::monotonic_now(), qos_ratio_floor());
        return std::make_unique<VideoStart>(context.encoders, CaptureSource{backend}, target,
                                            qos.encoder_settings(false));
    };
    auto start = start_video(default_first_target(display));
    log_stage(7, "Recv DisplayCapabilityHint (DISPLAY-ADAPTIVE §028) → negotiate dims");
    TRY(const RebuildTarget target, first_target(session, *backend, display));
    // Started before anything that can take long, because it also keeps the connection alive.
    TRY(auto files, start_files(session));

    const codec::Size size = target.size;
    log_stage(8, fmt::format("Init {} encoder + video::Packer at {}x{}", codec_name(target.codec), size.width,
                             size.height));
    if (!target.same_picture(start->target())) start = start_video(target);
    SessionVideo video{.source = {backend},
                       .pipeline = {.capture = {.display = target.display, .size = size, .frames = nullptr},
                                    .encoder = nullptr,
                                    .codec = target.codec,
                                    .full_chroma = target.full_chroma,
                                    .size = size},
                       .qos = QosController(size, base::monotonic_now(), qos_ratio_floor()),
                       .waker = session.link.waker,
                       .default_long_edge = initial_max_long_edge()};

    // All this happens while the first video frame is being encoded.
    TRY(auto pacer, spawn_video_pacer(listener));
    auto audio = start_audio(session.link, *backend, context.real_desktop, notice);
    std::optional<StreamLoop> loop(std::in_place, session, video, std::move(pacer), std::move(audio),
                                   std::move(files), context);
    TRY(video.pipeline, first_pipeline(session.link, *start));
    video.pipeline.capture.frames->set_waker(video.waker);

    log_stage(9, "Stream continuous");
    const base::SocketAddress worker = session.link.peer;
    context.events->send(
        worker_event::Streaming{session.ticket.id(), worker, session.link.connection_id, session.controller});
    // Looking for the H.265 encoder loads a large library, which mustn't delay the first video frame.
    const auto codec_log = base::Thread::start("codec-log", [codec = target.codec] { log_codecs(codec); });
    SessionOutcome outcome = loop->run();
    loop.reset();
    // The controller may connect again before everything here is released.
    (void)AdmissionTicket(std::move(session.ticket));
    context.events->send(worker_event::Ending{worker});
    return outcome;
}

}  // namespace

SessionOutcome controller_worker(HostSocket& listener, const SessionStartContext& context) {
    TRY(const std::shared_ptr<PlatformBackend> backend, context.create_backend());
    auto session = admit_controller(listener, context, [&] {
        context.encoders->prepare(default_first_target(primary_display_geometry(*backend)),
                                  base::monotonic_now());
    });
    if (!session) return fail(SessionFailure(std::move(session).error(), true));
    SessionOutcome outcome = serve(listener, *session, backend, context);
    if (!outcome) send_goodbye(session->link);  // otherwise the controller would wait for ten seconds
    return outcome;
}

ControllerWorker ControllerWorker::spawn(HostSocket listener, SessionStartContext context) {
    ControllerWorker worker;
    auto session = [outcome = worker.outcome_, listener = std::move(listener),
                    context = std::move(context)]() mutable {
        *outcome = controller_worker(listener, context);
        context.encoders->session_ended(base::monotonic_now());
    };
    auto thread = base::Thread::start("controller", std::move(session));
    if (!thread) base::end_process("failed to spawn thread");
    worker.thread_ = *std::move(thread);
    return worker;
}

SessionOutcome ControllerWorker::join() {
    thread_.join();
    return std::move(*outcome_);
}

}  // namespace quillomar::host

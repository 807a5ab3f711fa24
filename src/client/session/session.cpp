#include "client/session/session.h"

#include "client/session/session_io.h"
#include "client/video/decode_worker.h"

namespace quillomar::client {

using transport::ConnectError;

std::expected<std::unique_ptr<Session>, ConnectError> Session::start(
    EstablishedConnection connection, std::shared_ptr<platform::SoundOutput> sound) {
    TRY(OutboundArbiter outbound,
        OutboundArbiter::spawn(connection.transport->clone_sender(), std::move(connection.keys.to_host),
                               connection.connection_id));
    auto state = std::make_shared<SessionState>(connection.path, outbound);
    state->inbound.change(
        [](SessionInboundState& inbound) { inbound.last_downlink_at = base::monotonic_now(); });
    auto jobs = std::make_shared<DecodeJobs>(kDecodeJobs);
    auto results = std::make_shared<DecodedFrameResults>(kDecodedFrameResults);
    TRY_DO(spawn_decode_worker(jobs, results));

    std::unique_ptr<Session> session(
        new Session(std::move(connection.host_id), std::move(connection.selected_pop), state, outbound));
    state->audio.start(std::move(sound));
    TRY(session->io_, SessionIoOwner::spawn({.transport = std::move(connection.transport),
                                             .to_controller = std::move(connection.keys.to_controller),
                                             .outbound = outbound,
                                             .state = state,
                                             .jobs = jobs,
                                             .results = results}));
    return session;
}

Session::~Session() { close(); }

void Session::close() {
    (void)command_sender().send(session_command::Close{});
    io_.join();
}

std::expected<std::optional<VideoFrame>, ConnectError> Session::receive_video_frame_bounded(Duration wait) {
    TRY_DO(check_host_verdict(*state_));
    if (wait <= Duration::zero()) return std::nullopt;
    std::optional<VideoFrame> frame;
    state_->video.newest_frame.wait_until(base::monotonic_now() + wait,
                                          [&](std::optional<VideoFrame>& newest) {
                                              frame = std::exchange(newest, std::nullopt);
                                              return state_->has_updates.exchange(false) || frame;
                                          });
    if (frame) ++frames_delivered_;
    return frame;
}

Session::LinkStatus Session::link_status() const {
    return state_->inbound.read([](const SessionInboundState& inbound) -> LinkStatus {
        const Duration silence = base::monotonic_now() - inbound.last_downlink_at;
        if (!inbound.session_ended) return {std::nullopt, silence};
        return {inbound.end_reason.value_or(link_loss::Other{"session ended"}), silence};
    });
}

VideoRuntimeStats Session::video_runtime_stats() const {
    VideoRuntimeStats stats =
        state_->inbound.read([](const SessionInboundState& inbound) { return inbound.stats; });
    stats.counts.frames_delivered = frames_delivered_;
    return stats;
}

std::optional<std::string> Session::take_clipboard_text() {
    if (!check_host_verdict(*state_)) return std::nullopt;
    return state_->clipboard.take_text();
}

std::optional<protocol::DisplaySizeChangedBody> Session::take_display_size_changed() {
    return state_->inbound.change([](SessionInboundState& inbound) {
        return std::exchange(inbound.display_size_changed, std::nullopt);
    });
}

std::optional<protocol::SupportedResolutionsBody> Session::take_supported_resolutions() {
    return state_->inbound.change([](SessionInboundState& inbound) {
        return std::exchange(inbound.supported_resolutions, std::nullopt);
    });
}

}  // namespace quillomar::client

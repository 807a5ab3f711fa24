#pragma once

#include <atomic>
#include <cstdint>
#include <expected>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "base/thread.h"
#include "client/files/file_channel_client.h"
#include "client/link/outbound_arbiter.h"
#include "client/live/command_sender.h"
#include "client/live/host_version_check.h"
#include "client/live/session_state.h"
#include "transport/controller_handshake.h"
#include "transport/pop_selector.h"

namespace quillomar::client {

/// A connection whose handshake has succeeded.
struct EstablishedConnection {
    std::unique_ptr<transport::FrameTransport> transport;
    transport::ControllerSessions keys;
    std::uint64_t connection_id = 0;
    std::string host_id;
    ConnectionPath path = ConnectionPath::ManualDirect;
    std::optional<transport::SelectedPop> selected_pop = {};  ///< the relay that was asked for the host
};

/// One live remote session. Any thread may call it.
///
/// Destroying it closes it.
class Session {
 public:
    /// Starts the session's threads.
    static std::expected<std::unique_ptr<Session>, transport::ConnectError> start(
        EstablishedConnection connection,
        std::shared_ptr<platform::SoundOutput> sound = platform::own_sound_output());
    ~Session();

    /// For pictures that begin no larger than this, in pixels of their longer side. Comes first.
    void limit_first_pictures(std::uint16_t long_edge) {
        state_->video.options.change([&](auto& options) { options.max_long_edge = long_edge; });
    }
    /// The same at any later time.
    Outcome<transport::ConnectError> limit_pictures(std::uint16_t long_edge);
    /// Proves that the host hears and answers, tells it the size of the client's display and judges its
    /// version. Input and pictures flow from then on. Takes a few round trips; on a crowded road it may take
    /// all of the patience.
    std::expected<protocol::AckBody, transport::ConnectError> start_data_plane(std::uint32_t logical_width,
                                                                               std::uint32_t logical_height,
                                                                               const HostFloorPolicy& policy,
                                                                               Duration patience = 10s);

    /// The newest picture that nobody has taken yet; waits for one as long as this, or until there is other
    /// news: a clipboard text, a size, a list of resolutions, the end.
    std::expected<std::optional<VideoFrame>, transport::ConnectError> receive_video_frame_bounded(
        Duration wait);

    struct LinkStatus {
        std::optional<LinkLossReason> lost;
        Duration since_last_downlink;
    };
    LinkStatus link_status() const;
    VideoRuntimeStats video_runtime_stats() const;
    ConnectionPath path() const { return state_->path; }
    const std::optional<transport::SelectedPop>& selected_pop() const { return selected_pop_; }

    /// For other threads: input, video options and what else the client tells its host.
    SessionCommandSender command_sender() const { return {outbound_, state_}; }
    FileChannelClient file_channel_client() const { return FileChannelClient(state_->files); }
    /// Fetches a file in its turn. A cancel goes by way of the command sender.
    void pull_file(FilePullRequest request, std::shared_ptr<QueuedPull> pull) {
        state_->pulls.add(std::move(request), std::move(pull));
    }

    AudioStatus audio_status() const { return state_->audio.status(); }
    void set_audio_muted(bool muted) { state_->audio.set_muted(muted); }

    // Each of these is given out once.
    std::optional<std::string> take_clipboard_text();
    bool take_clipboard_too_large() { return state_->clipboard.take_too_large(); }
    std::optional<protocol::DisplaySizeChangedBody> take_display_size_changed();
    std::optional<protocol::SupportedResolutionsBody> take_supported_resolutions();

    /// Ends the session, and returns once the host has been told, some 50 ms later. For one thread only; the
    /// handle goes on answering the others.
    void close();

 private:
    Session(std::string host_id, std::optional<transport::SelectedPop> selected_pop,
            std::shared_ptr<SessionState> state, OutboundArbiter outbound)
        : host_id_(std::move(host_id)),
          selected_pop_(std::move(selected_pop)),
          state_(std::move(state)),
          outbound_(std::move(outbound)) {}

    using Result = Outcome<transport::ConnectError>;
    Result ping_inner(ByteView payload, HostInfoProbe& probe, const std::function<Result()>& send_hint);
    Result send_initial_display_hint(std::uint32_t logical_width, std::uint32_t logical_height);
    std::expected<protocol::AckBody, transport::ConnectError> wait_for_host(
        const std::function<Result()>& send_hint, HostInfoProbe& probe, Instant deadline,
        std::optional<Instant> version_needed_by);
    transport::ConnectError refuse_host(const HostVersionCheck& check);

    std::string host_id_;
    const std::optional<transport::SelectedPop> selected_pop_;
    std::shared_ptr<SessionState> state_;
    OutboundArbiter outbound_;
    std::atomic<std::uint64_t> frames_delivered_ = 0;
    base::Thread io_;
};

}  // namespace quillomar::client

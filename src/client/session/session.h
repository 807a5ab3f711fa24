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
#include "client/session/command_sender.h"
#include "client/session/host_version_check.h"
#include "client/session/session_state.h"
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
    std::optional<transport::SelectedPop> selected_pop = {};  ///< relay that was used to find the host
};

/// A running remote session. Destroying it closes it. Thread-safe.
class Session {
 public:
    /// Starts the session's threads.
    static std::expected<std::unique_ptr<Session>, transport::ConnectError> start(
        EstablishedConnection connection,
        std::shared_ptr<platform::SoundOutput> sound = platform::own_sound_output());
    ~Session();

    /// Limits the longer side of the first video frames, in pixels. Call this before start_data_plane().
    void limit_initial_video_size(std::uint16_t long_edge) {
        state_->video.options.change([&](auto& options) { options.max_long_edge = long_edge; });
    }
    /// Like limit_initial_video_size(), but for a session that is already running.
    Outcome<transport::ConnectError> limit_video_size(std::uint16_t long_edge);
    /// Checks that the host answers, sends the size of the client's display, and checks the host's version.
    /// After that, input and video are enabled. Takes a few round trips, or up to `timeout` on a congested
    /// network.
    std::expected<protocol::AckBody, transport::ConnectError> start_data_plane(std::uint32_t logical_width,
                                                                               std::uint32_t logical_height,
                                                                               const HostFloorPolicy& policy,
                                                                               Duration timeout = 10s);

    /// Returns the newest video frame, unless it was already returned. Blocks for up to `wait` until there is
    /// a frame or another event: a clipboard text, a new size, a list of resolutions, or the end of the
    /// session.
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

    /// Returns the sender for input, video options and all other commands. It can be used on other threads.
    SessionCommandSender command_sender() const { return {outbound_, state_}; }
    FileChannelClient file_channel_client() const { return FileChannelClient(state_->files); }
    /// Queues the download of a file. To cancel it, use the command sender.
    void pull_file(FilePullRequest request, std::shared_ptr<QueuedPull> pull) {
        state_->pulls.add(std::move(request), std::move(pull));
    }

    AudioStatus audio_status() const { return state_->audio.status(); }
    void set_audio_muted(bool muted) { state_->audio.set_muted(muted); }

    // Each value is returned only once
    std::optional<std::string> take_clipboard_text();
    bool take_clipboard_too_large() { return state_->clipboard.take_too_large(); }
    std::optional<protocol::DisplaySizeChangedBody> take_display_size_changed();
    std::optional<protocol::SupportedResolutionsBody> take_supported_resolutions();

    /// Ends the session. Blocks until the host has acknowledged all input, or no longer responds, and was
    /// notified. This usually takes about 50 ms. Call it only on one thread. Other threads can still use the
    /// other functions.
    void close();

 private:
    Session(std::string host_id, std::optional<transport::SelectedPop> selected_pop,
            std::shared_ptr<SessionState> state, OutboundArbiter outbound)
        : host_id_(std::move(host_id)),
          selected_pop_(std::move(selected_pop)),
          state_(std::move(state)),
          outbound_(std::move(outbound)) {}

    using Result = Outcome<transport::ConnectError>;
    transport::ConnectError start_failure(transport::ConnectError error) const;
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

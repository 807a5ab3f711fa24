#pragma once

#include <memory>
#include <vector>

#include "host/audio/audio_sender.h"
#include "host/clipboard/clipboard_exchange.h"
#include "host/files/file_service.h"
#include "host/input/input_routing.h"
#include "host/session/pong_burst.h"
#include "host/session/replacement.h"
#include "host/video/native_resolution.h"
#include "host/video/stream_statistics.h"
#include "host/video/video_options.h"
#include "host/video/video_sender.h"
#include "host/video/video_step.h"

namespace quillomar::host {

/// Serves an admitted controller until its session ends: handles its messages, and sends it video. Runs on
/// the session's thread.
class StreamLoop {
 public:
    /// `audio` can be nullptr.
    StreamLoop(AdmittedSession& session, SessionVideo& video, std::unique_ptr<VideoPacer> pacer,
               std::unique_ptr<AudioSender> audio, std::unique_ptr<FileService> files,
               const SessionStartContext& context);

    SessionOutcome run();

 private:
    StreamStep cycle();
    void wait_for_work();
    StreamStep check_alive(Instant now);
    StreamStep check_active(Instant now) const;
    void send_probe(Instant now);
    void allow_files(Instant now);
    void set_pace();

    // Handle messages from the controller.
    StreamStep receive_all();
    StreamStep dispatch(ReceivedFrame& received, Instant now);
    /// Handles a decrypted message. Only the controller can have sent it.
    StreamStep on_message(const protocol::Frame& message, Instant received_at, Instant now);
    StreamStep on_close(ByteView payload);
    StreamStep send_pongs(Instant now);
    void on_test_delay(ByteView payload, Instant received_at);
    StreamStep on_video_repair(ByteView payload, Instant now);
    void on_clipboard(ByteView payload, Instant now);
    StreamStep on_password(protocol::Frame& frame, Instant now);
    StreamStep on_client_auth(const ReceivedFrame& received, Instant now);
    StreamStep move_session(Replacement::NewConnection moved);

    AdmittedSession& session_;
    SessionLink& link_;
    SessionVideo& video_;
    const SessionStartContext& context_;
    const base::SocketAddress worker_address_;  ///< identifies this session to the daemon

    VideoSender sender_;
    StreamStatistics statistics_;
    VideoStep step_;
    VideoOptions options_;
    std::unique_ptr<AudioSender> audio_;
    std::unique_ptr<FileService> files_;
    NativeResolution native_resolution_;
    InputRouting input_;
    ClipboardExchange clipboard_;
    std::vector<SessionPart*> parts_;  ///< in the order of their housekeeping

    Replacement replacement_;
    PongBurst pongs_;
    std::uint64_t authenticated_frames_ = 0;
    bool more_waiting_ = false;  ///< the last cycle didn't handle all received frames
};

}  // namespace quillomar::host

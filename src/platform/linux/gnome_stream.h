#pragma once

#include <pipewire/pipewire.h>
#include <spa/param/video/raw.h>

#include <atomic>
#include <memory>

#include "base/buffer_pool.h"
#include "base/guarded.h"
#include "platform/linux/gnome_session.h"

namespace quillomar::platform {

/// Receives the picture of one display from GNOME, through PipeWire.
class GnomeStream {
 public:
    static std::expected<std::unique_ptr<GnomeStream>, CaptureError> connect(
        std::shared_ptr<GnomeSession> session, std::uint32_t display, std::uint32_t frame_rate);
    ~GnomeStream();
    GnomeStream(const GnomeStream&) = delete;
    GnomeStream& operator=(const GnomeStream&) = delete;

    /// B, G, R and an unused byte for each pixel. Width and height are even, as in Screens::capture().
    struct Picture {
        std::shared_ptr<const Bytes> pixels;
        std::uint32_t width = 0;
        std::uint32_t height = 0;
    };
    /// Returns the newest picture, or std::nullopt if there is no new one until the deadline. After an error,
    /// the stream can't be used any longer.
    std::expected<std::optional<Picture>, CaptureError> next_picture(Instant deadline);

 private:
    GnomeStream(std::shared_ptr<GnomeSession> session,
                std::shared_ptr<const GnomeSession::Recording> recording)
        : session_(std::move(session)), recording_(std::move(recording)) {}
    Outcome<CaptureError> connect(std::uint32_t frame_rate);

    // These are called on PipeWire's thread.
    void on_format(const spa_pod* format);
    void on_frames();
    Picture copy(const spa_data& data);

    const std::shared_ptr<GnomeSession> session_;
    const std::shared_ptr<const GnomeSession::Recording> recording_;
    pw_thread_loop* loop_ = nullptr;
    pw_context* context_ = nullptr;
    pw_stream* stream_ = nullptr;
    spa_hook core_listener_{};
    spa_hook stream_listener_{};
    spa_video_info_raw format_{};
    base::BufferPool copies_;
    base::Guarded<std::optional<Picture>> newest_;
    std::atomic<bool> disconnected_ = false;  ///< true if PipeWire has exited
};

}  // namespace quillomar::platform

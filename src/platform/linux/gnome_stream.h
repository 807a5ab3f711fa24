#pragma once

#include <pipewire/pipewire.h>
#include <spa/param/video/raw.h>

#include <atomic>
#include <memory>

#include "base/buffer_pool.h"
#include "base/guarded.h"
#include "base/result.h"
#include "platform/capture_error.h"

namespace quillomar::platform {

/// Receives the pictures of a display that GNOME records, through PipeWire. Thread-safe.
class GnomeStream {
 public:
    /// `node` provides the pictures.
    static std::expected<std::unique_ptr<GnomeStream>, CaptureError> connect(std::uint32_t node,
                                                                             std::uint32_t frame_rate);
    ~GnomeStream();
    GnomeStream(const GnomeStream&) = delete;
    GnomeStream& operator=(const GnomeStream&) = delete;

    /// B, G, R and an unused byte for each pixel. Width and height are even, as in Screens::capture().
    struct Picture {
        std::shared_ptr<const Bytes> pixels;
        std::uint32_t width = 0;
        std::uint32_t height = 0;
        std::uint64_t number = 0;  ///< starts with 1
    };
    /// Returns the newest picture. Blocks until its number is higher than `last`. Returns std::nullopt if
    /// there is none until the deadline.
    std::optional<Picture> next_picture(std::uint64_t last, Instant deadline);
    /// Makes GNOME send a picture even if nothing changes.
    void request_picture();
    /// Returns true if PipeWire has exited.
    bool disconnected() const { return disconnected_; }

 private:
    GnomeStream() = default;
    Outcome<CaptureError> start(std::uint32_t node, std::uint32_t frame_rate);

    // These are called on PipeWire's thread.
    void on_format(const spa_pod* format);
    void on_frames();
    Picture copy(const spa_data& data);

    pw_thread_loop* loop_ = nullptr;
    pw_context* context_ = nullptr;
    pw_stream* stream_ = nullptr;
    spa_hook core_listener_{};
    spa_hook stream_listener_{};
    spa_video_info_raw format_{};
    base::BufferPool copies_;
    base::Guarded<Picture> newest_;
    std::atomic<bool> disconnected_ = false;
};

}  // namespace quillomar::platform

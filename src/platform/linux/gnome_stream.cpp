#include "platform/linux/gnome_stream.h"

#include <spa/param/video/format-utils.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>

namespace quillomar::platform {
namespace {

using namespace capture_error;

constexpr int kBuffers = 8;  ///< GNOME's default is 16, which need 530 MB for a display with 3840x2160 pixels

/// Keeps PipeWire's thread from processing events.
class PipewireLock {
 public:
    explicit PipewireLock(pw_thread_loop* loop) : loop_(loop) { pw_thread_loop_lock(loop_); }
    ~PipewireLock() { pw_thread_loop_unlock(loop_); }
    PipewireLock(const PipewireLock&) = delete;
    PipewireLock& operator=(const PipewireLock&) = delete;

 private:
    pw_thread_loop* const loop_;
};

}  // namespace

std::expected<std::unique_ptr<GnomeStream>, CaptureError> GnomeStream::connect(std::uint32_t node,
                                                                               std::uint32_t frame_rate) {
    std::unique_ptr<GnomeStream> stream(new GnomeStream);
    TRY_DO(stream->start(node, frame_rate));
    return stream;
}

Outcome<CaptureError> GnomeStream::start(std::uint32_t node, std::uint32_t frame_rate) {
    pw_init(nullptr, nullptr);
    loop_ = pw_thread_loop_new("screen-cast", nullptr);
    if (!loop_ || pw_thread_loop_start(loop_) < 0) return fail(DeviceUnavailable{"PipeWire has no thread"});
    const PipewireLock lock(loop_);
    context_ = pw_context_new(pw_thread_loop_get_loop(loop_), nullptr, 0);
    pw_core* const core = context_ ? pw_context_connect(context_, nullptr, 0) : nullptr;
    if (!core) return fail(DeviceUnavailable{"PipeWire isn't running"});
    static const pw_core_events kCoreEvents = [] {
        pw_core_events events{};
        events.version = PW_VERSION_CORE_EVENTS;
        events.error = [](void* self, std::uint32_t object, int, int result, const char*) {
            if (object == PW_ID_CORE && result == -EPIPE)
                static_cast<GnomeStream*>(self)->disconnected_ = true;
        };
        return events;
    }();
    pw_core_add_listener(core, &core_listener_, &kCoreEvents, this);
    // Without DONT_RECONNECT, PipeWire could connect the stream to another source, such as a camera, when
    // GNOME stops recording.
    stream_ = pw_stream_new(
        core, "Quillomar",
        pw_properties_new(PW_KEY_MEDIA_TYPE, "Video", PW_KEY_MEDIA_CATEGORY, "Capture", PW_KEY_MEDIA_ROLE,
                          "Screen", PW_KEY_NODE_DONT_RECONNECT, "true", nullptr));
    if (!stream_) return fail(DeviceUnavailable{"PipeWire has no stream"});
    static const pw_stream_events kStreamEvents = [] {
        pw_stream_events events{};
        events.version = PW_VERSION_STREAM_EVENTS;
        events.param_changed = [](void* self, std::uint32_t id, const spa_pod* value) {
            if (value && id == SPA_PARAM_Format) static_cast<GnomeStream*>(self)->on_format(value);
        };
        events.process = [](void* self) { static_cast<GnomeStream*>(self)->on_frames(); };
        return events;
    }();
    pw_stream_add_listener(stream_, &stream_listener_, &kStreamEvents, this);

    std::array<std::uint8_t, 1024> memory;
    spa_pod_builder builder = SPA_POD_BUILDER_INIT(memory.data(), memory.size());
    const spa_rectangle size{1920, 1080}, smallest{1, 1}, largest{16384, 16384};
    const spa_fraction variable{0, 1}, wanted{frame_rate, 1}, lowest{1, 1}, highest{1000, 1};
    const auto* format = static_cast<const spa_pod*>(spa_pod_builder_add_object(
        &builder, SPA_TYPE_OBJECT_Format, SPA_PARAM_EnumFormat, SPA_FORMAT_mediaType,
        SPA_POD_Id(SPA_MEDIA_TYPE_video), SPA_FORMAT_mediaSubtype, SPA_POD_Id(SPA_MEDIA_SUBTYPE_raw),
        SPA_FORMAT_VIDEO_format, SPA_POD_Id(SPA_VIDEO_FORMAT_BGRx), SPA_FORMAT_VIDEO_size,
        SPA_POD_CHOICE_RANGE_Rectangle(&size, &smallest, &largest), SPA_FORMAT_VIDEO_framerate,
        SPA_POD_Fraction(&variable), SPA_FORMAT_VIDEO_maxFramerate,
        SPA_POD_CHOICE_RANGE_Fraction(&wanted, &lowest, &highest)));
    constexpr auto kFlags =
        static_cast<pw_stream_flags>(PW_STREAM_FLAG_AUTOCONNECT | PW_STREAM_FLAG_MAP_BUFFERS);
    const int status = pw_stream_connect(stream_, PW_DIRECTION_INPUT, node, kFlags, &format, 1);
    if (status < 0) return fail(DeviceUnavailable{"PipeWire refuses the stream"});
    return {};
}

/// Requests pictures in shared memory.
void GnomeStream::on_format(const spa_pod* format) {
    spa_format_video_raw_parse(format, &format_);
    std::array<std::uint8_t, 1024> memory;
    spa_pod_builder builder = SPA_POD_BUILDER_INIT(memory.data(), memory.size());
    const auto* buffers = static_cast<const spa_pod*>(spa_pod_builder_add_object(
        &builder, SPA_TYPE_OBJECT_ParamBuffers, SPA_PARAM_Buffers, SPA_PARAM_BUFFERS_buffers,
        SPA_POD_Int(kBuffers), SPA_PARAM_BUFFERS_dataType, SPA_POD_Int(1 << SPA_DATA_MemFd)));
    pw_stream_update_params(stream_, &buffers, 1);
}

GnomeStream::~GnomeStream() {
    if (loop_) pw_thread_loop_stop(loop_);
    if (stream_) pw_stream_destroy(stream_);
    if (context_) pw_context_destroy(context_);
    if (loop_) pw_thread_loop_destroy(loop_);
}

/// Returns each buffer immediately: without a free one, GNOME drops frames, even the last one before the
/// display stops changing.
void GnomeStream::on_frames() {
    pw_buffer* newest = nullptr;
    while (pw_buffer* const received = pw_stream_dequeue_buffer(stream_)) {
        const spa_data& data = received->buffer->datas[0];
        const bool has_picture =
            data.data && data.chunk->size > 0 && (data.chunk->flags & SPA_CHUNK_FLAG_CORRUPTED) == 0;
        pw_buffer* const unused = has_picture ? std::exchange(newest, received) : received;
        if (unused) pw_stream_queue_buffer(stream_, unused);
    }
    if (!newest) return;
    newest_.change([picture = copy(newest->buffer->datas[0])](Picture& shown) mutable {
        picture.number = shown.number + 1;
        std::swap(shown, picture);
    });
    pw_stream_queue_buffer(stream_, newest);
}

GnomeStream::Picture GnomeStream::copy(const spa_data& data) {
    const auto [width, height] = format_.size;
    const std::uint32_t even_width = width + width % 2, even_height = height + height % 2;
    const std::size_t row_bytes = std::size_t{4} * even_width;
    const auto pixels = copies_.take(row_bytes * even_height);
    const auto* const first = static_cast<const std::uint8_t*>(data.data) + data.chunk->offset;
    for (std::uint32_t row = 0; row < even_height; ++row) {
        std::uint8_t* const to = pixels->data() + row * row_bytes;
        std::memcpy(to, first + std::min(row, height - 1) * std::size_t(data.chunk->stride),
                    std::size_t{4} * width);
        if (even_width > width) std::memcpy(to + row_bytes - 4, to + row_bytes - 8, 4);
    }
    return {.pixels = pixels, .width = even_width, .height = even_height};
}

std::optional<GnomeStream::Picture> GnomeStream::next_picture(std::uint64_t last, Instant deadline) {
    return newest_.wait_until(deadline, [&](const Picture& newest) {
        return newest.number > last ? std::optional(newest) : std::nullopt;
    });
}

void GnomeStream::request_picture() {
    const PipewireLock lock(loop_);
    pw_stream_set_active(stream_, false);
    pw_stream_set_active(stream_, true);
}

}  // namespace quillomar::platform

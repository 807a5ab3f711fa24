#include "base/result.h"
#include "base/thread.h"
#include "platform/linux/pulse_connection.h"
#include "platform/sound_output.h"

namespace quillomar::platform {
namespace {

constexpr Duration kQueued = 30ms;  ///< buffered in the sound server

/// Returns the format's name as the system's other parts use it.
std::string name_of(pa_sample_format_t format) {
    switch (format) {
        case PA_SAMPLE_U8: return "U8";
        case PA_SAMPLE_S16LE:
        case PA_SAMPLE_S16BE: return "I16";
        case PA_SAMPLE_S32LE:
        case PA_SAMPLE_S32BE: return "I32";
        case PA_SAMPLE_FLOAT32LE:
        case PA_SAMPLE_FLOAT32BE: return "F32";
        default: return pa_sample_format_to_string(format);
    }
}

class PulsePlayingSound : public PlayingSound {
 public:
    PulsePlayingSound(PulseConnection server, SoundSource source)
        : server_(std::move(server)), source_(std::move(source)) {}

    Outcome<SoundOutputError> start(std::uint32_t sample_rate, std::uint16_t channels) {
        const pa_sample_spec spec{.format = PA_SAMPLE_FLOAT32NE,
                                  .rate = sample_rate,
                                  .channels = static_cast<std::uint8_t>(channels)};
        pa_channel_map map;
        pa_channel_map_init_extend(&map, spec.channels, PA_CHANNEL_MAP_DEFAULT);
        stream_.reset(pa_stream_new(server_.context(), "remote sound", &spec, &map));
        if (!stream_) return fail(SoundOutputError{server_.last_error()});

        pa_stream_set_write_callback(
            stream_.get(),
            [](pa_stream*, std::size_t bytes, void* self) {
                static_cast<PulsePlayingSound*>(self)->render(bytes);
            },
            this);
        constexpr auto kServersChoice = static_cast<std::uint32_t>(-1);
        const pa_buffer_attr buffer{
            .maxlength = kServersChoice,
            .tlength =
                static_cast<std::uint32_t>(pa_usec_to_bytes(static_cast<pa_usec_t>(kQueued / 1us), &spec)),
            .prebuf = 0,
            .minreq = kServersChoice,
            .fragsize = kServersChoice,
        };
        if (pa_stream_connect_playback(stream_.get(), nullptr, &buffer, kPulseStreamFlags, nullptr, nullptr) <
                0 ||
            !start_pulse_stream(server_, stream_.get())) {
            return fail(SoundOutputError{server_.last_error()});
        }

        auto thread = base::Thread::start("sound-output", [this](const std::stop_token& stop) { run(stop); });
        if (!thread) return fail(SoundOutputError{thread.error().message()});
        thread_ = *std::move(thread);
        return {};
    }

 private:
    bool playing() const { return pa_stream_get_state(stream_.get()) == PA_STREAM_READY; }

    void run(const std::stop_token& stop) {
        const std::stop_callback wake(stop, [this] { server_.wake(); });
        while (!stop.stop_requested() && playing()) server_.work(std::nullopt);
        if (!stop.stop_requested()) source_.failed(server_.last_error());
    }

    void render(std::size_t bytes) {
        while (bytes > 0) {
            void* buffer = nullptr;
            std::size_t size = bytes;
            if (pa_stream_begin_write(stream_.get(), &buffer, &size) < 0 || size == 0) return;
            source_.render({static_cast<float*>(buffer), size / sizeof(float)});
            if (pa_stream_write(stream_.get(), buffer, size, nullptr, 0, PA_SEEK_RELATIVE) < 0) return;
            bytes -= std::min(size, bytes);
        }
    }

    PulseConnection server_;
    SoundSource source_;
    PulseStream stream_;
    base::Thread thread_;
};

class PulseOutput : public SoundOutput {
 public:
    std::expected<SoundOutputDevice, SoundOutputError> default_device() override {
        auto server = PulseConnection::open();
        if (!server) return fail(SoundOutputError{std::move(server).error()});
        auto sink = default_sink(*server);
        if (!sink) return fail(SoundOutputError{std::move(sink).error()});
        return SoundOutputDevice{.sample_rate = sink->format.rate,
                                 .channels = sink->format.channels,
                                 .sample_format = name_of(sink->format.format)};
    }

    std::expected<std::unique_ptr<PlayingSound>, SoundOutputError> play(std::uint32_t sample_rate,
                                                                        std::uint16_t channels,
                                                                        SoundSource source) override {
        auto server = PulseConnection::open();
        if (!server) return fail(SoundOutputError{std::move(server).error()});
        auto sound = std::make_unique<PulsePlayingSound>(*std::move(server), std::move(source));
        TRY_DO(sound->start(sample_rate, channels));
        return sound;
    }
};

}  // namespace

std::shared_ptr<SoundOutput> own_sound_output() { return std::make_shared<PulseOutput>(); }

}  // namespace quillomar::platform

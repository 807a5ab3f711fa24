#include "platform/linux/pulse_inputs.h"

#include <cstring>

#include "base/result.h"
#include "platform/linux/pulse_connection.h"

namespace quillomar::platform {
namespace {

using namespace capture_error;

constexpr Duration kPiece = 10ms;  ///< requested amount per delivery
/// buffer for a slow reader; if it is full, new sound is dropped
constexpr Duration kMaxBacklog = 200ms;

template <typename Sample>
void append(std::vector<Sample>& samples, const void* data, std::size_t bytes) {
    const std::size_t before = samples.size();
    samples.resize(before + bytes / sizeof(Sample));
    if (data) std::memcpy(samples.data() + before, data, (samples.size() - before) * sizeof(Sample));
}

class PulseCapture : public SoundCapture {
 public:
    PulseCapture(PulseConnection server, const SoundFormat& format)
        : server_(std::move(server)),
          format_(format),
          spec_{.format = format.samples == AudioSampleFormat::F32 ? PA_SAMPLE_FLOAT32NE : PA_SAMPLE_S16NE,
                .rate = format.sample_rate,
                .channels = format.channels} {
        const auto note_change = [](pa_context*, pa_subscription_event_type_t, std::uint32_t, void* changed) {
            *static_cast<bool*>(changed) = true;
        };
        pa_context_set_subscribe_callback(server_.context(), note_change, &default_may_have_changed_);
        server_.finish(
            pa_context_subscribe(server_.context(), PA_SUBSCRIPTION_MASK_SERVER, nullptr, nullptr));
    }

    /// Captures the default output, unless that is already being captured.
    Outcome<CaptureError> follow_default() {
        default_may_have_changed_ = false;
        auto sink = default_sink(server_);
        if (!sink) return fail(DeviceUnavailable{std::move(sink).error()});
        if (listening() && sink->monitor == pa_stream_get_device_name(stream_.get())) return {};

        stream_.reset(pa_stream_new(server_.context(), "shared sound", &spec_, nullptr));
        if (!stream_) return fail(OsError{-1, server_.last_error()});
        const pa_buffer_attr buffer{
            .maxlength = bytes(kMaxBacklog),
            .tlength = 0,
            .prebuf = 0,
            .minreq = 0,
            .fragsize = bytes(kPiece),
        };
        // Otherwise the server could move the capture to a microphone.
        const auto flags = static_cast<pa_stream_flags_t>(kPulseStreamFlags | PA_STREAM_DONT_MOVE);
        if (pa_stream_connect_record(stream_.get(), sink->monitor.c_str(), &buffer, flags) < 0 ||
            !start_pulse_stream(server_, stream_.get())) {
            return fail(OsError{-1, server_.last_error()});
        }
        return {};
    }

    std::expected<SoundSamples, CaptureError> read(Instant deadline) override {
        while (true) {
            const bool in_time = server_.wait_until(deadline, [&] {
                return default_may_have_changed_ || !listening() ||
                       pa_stream_readable_size(stream_.get()) > 0;
            });
            if (server_.lost()) return fail(OsError{-1, "the sound server is gone"});
            if (!in_time) return fail(OsError{OsError::kTimedOut, "no sound arrived"});
            if (!default_may_have_changed_ && listening()) return take();
            TRY_DO(follow_default());
        }
    }

 private:
    bool listening() const { return stream_ && pa_stream_get_state(stream_.get()) == PA_STREAM_READY; }
    std::uint32_t bytes(Duration duration) const {
        return static_cast<std::uint32_t>(pa_usec_to_bytes(static_cast<pa_usec_t>(duration / 1us), &spec_));
    }

    SoundSamples take() {
        SoundSamples samples;
        if (format_.samples == AudioSampleFormat::I16) samples.emplace<std::vector<std::int16_t>>();
        const void* data = nullptr;
        std::size_t size = 0;
        while (pa_stream_peek(stream_.get(), &data, &size) == 0 && size > 0) {
            // `data` is nullptr for a gap, which is filled with silence
            std::visit([&](auto& list) { append(list, data, size); }, samples);
            pa_stream_drop(stream_.get());
        }
        return samples;
    }

    PulseConnection server_;
    const SoundFormat format_;
    const pa_sample_spec spec_;
    PulseStream stream_;
    bool default_may_have_changed_ = false;
};

}  // namespace

std::expected<std::vector<SoundInput>, CaptureError> PulseInputs::list() {
    auto server = PulseConnection::open();
    if (!server) return fail(OsError{-1, std::move(server).error()});

    std::string default_source;
    const auto take_default = [](pa_context*, const pa_server_info* info, void* name) {
        if (info && info->default_source_name) *static_cast<std::string*>(name) = info->default_source_name;
    };
    server->finish(pa_context_get_server_info(server->context(), take_default, &default_source));

    std::vector<SoundInput> inputs;
    const auto take = [](pa_context*, const pa_source_info* source, int, void* list) {
        if (!source) return;
        static_cast<std::vector<SoundInput>*>(list)->push_back(
            {.id = source->name, .name = source->description, .is_default = false});
    };
    if (!server->finish(pa_context_get_source_info_list(server->context(), take, &inputs))) {
        return fail(OsError{-1, server->last_error()});
    }
    for (SoundInput& input : inputs) input.is_default = input.id == default_source;
    return inputs;
}

std::expected<std::unique_ptr<SoundCapture>, CaptureError> PulseInputs::capture_played(
    const SoundFormat& format) {
    auto server = PulseConnection::open();
    if (!server) return fail(OsError{-1, std::move(server).error()});
    auto capture = std::make_unique<PulseCapture>(*std::move(server), format);
    TRY_DO(capture->follow_default());
    return capture;
}

}  // namespace quillomar::platform

#include "host/audio/audio_sender.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/environment.h"
#include "protocol/audio/audio_packets.h"

namespace quillomar::host {
namespace {

constexpr std::int32_t kBitsPerSecond = 112'000;
constexpr std::uint64_t kFramesPerSecond = 50;
constexpr std::uint64_t kFramesPerReport = 100;
/// Silence is sent only for this long after a sound. It takes as many bytes as sound, a quarter of a slow
/// network, and most sound servers record silence when nothing is being played.
constexpr std::uint64_t kSilentFramesAfterSound = kFramesPerSecond;
constexpr std::uint64_t kDropsPerLogLine = 250;

float as_float(float sample) { return sample; }
float as_float(std::int16_t sample) { return static_cast<float>(sample) / 32'768; }

}  // namespace

bool audio_stream_enabled(bool real_desktop) {
    const auto setting = base::trimmed_environment("QUILLOMAR_AUDIO_STREAM");
    return setting ? *setting == "1" : real_desktop;
}

std::unique_ptr<AudioSender> AudioSender::start(SessionLink& link, PlatformBackend& backend,
                                                const AudioDeviceId& device,
                                                std::shared_ptr<AudioActivity> activity) {
    auto stream = backend.start_audio(device, {.sample_rate = codec::kAudioRate});
    if (!stream) {
        fmt::print(stderr, "    [audio] start_audio_capture failed (video unaffected): {}\n",
                   base::debug(stream.error()));
        return nullptr;
    }
    auto encoder = codec::OpusEncoder::create(kBitsPerSecond);
    if (!encoder) {
        fmt::print(stderr, "    [audio] opus encoder init failed, audio disabled: {}\n",
                   base::debug(encoder.error()));
        return nullptr;
    }
    std::unique_ptr<AudioSender> sender(new AudioSender(link, *std::move(encoder), std::move(activity)));
    auto body = [sender = sender.get(), stream = *std::move(stream)](const std::stop_token& stop) {
        sender->run(*stream, stop);
    };
    auto thread = base::Thread::start("quillomar-audio-capture", std::move(body));
    if (!thread) {
        fmt::print(stderr, "    [audio] capture thread did not start: {}\n", thread.error().message());
        return nullptr;
    }
    sender->thread_ = *std::move(thread);
    fmt::print("    [audio] real-time system-audio stream started (48kHz→mono Opus, 20ms)\n");
    return sender;
}

void AudioSender::run(AudioStream& stream, const std::stop_token& stop) {
    while (!stop.stop_requested()) {
        const auto chunk = stream.next_chunk();
        // Nothing is being played at the moment.
        if (!chunk && platform::is_timeout(chunk.error())) continue;
        if (!chunk) {
            fmt::print(stderr, "    [audio] capture stream ended: {}\n", base::debug(chunk.error()));
            return;
        }
        if (auto next = next_link_.change([](auto& link) { return std::exchange(link, {}); })) {
            link_ = *std::move(next);
            last_sent_.reset();
        }
        send_copy();
        convert_to_mono(*chunk);
        while (auto opus = encode_next()) send(*std::move(opus));
    }
}

/// Converts the samples to mono by averaging the channels.
void AudioSender::convert_to_mono(const AudioChunk& chunk) {
    const std::size_t channels = std::max<std::size_t>(chunk.channels, 1);
    std::visit(
        [&](const auto& samples) {
            for (std::size_t begin = 0; begin < samples.size(); begin += channels) {
                float sum = 0;
                for (std::size_t i = begin; i < std::min(begin + channels, samples.size()); ++i) {
                    sum += as_float(samples[i]);
                }
                mono_.push_back(sum / static_cast<float>(channels));
            }
        },
        chunk.samples);
    last_rate_ = chunk.sample_rate;
    last_channels_ = chunk.channels;
}

/// Encodes the next 20 ms. Returns std::nullopt if there aren't enough samples yet, or if encoding fails.
std::optional<Bytes> AudioSender::encode_next() {
    if (mono_.size() < codec::kAudioFrameSamples) return std::nullopt;
    const std::span frame = std::span(mono_).first<codec::kAudioFrameSamples>();
    for (const float sample : frame) peak_ = std::fmax(peak_, std::abs(sample));
    if (std::ranges::any_of(frame, [](float sample) { return sample != 0; }))
        last_frame_to_send_ = frames_ + 1 + kSilentFramesAfterSound;
    auto opus = encoder_.encode(frame);
    mono_.erase(mono_.begin(), mono_.begin() + codec::kAudioFrameSamples);
    if (!opus) {
        fmt::print(stderr, "    [audio] opus encode failed: {}\n", base::debug(opus.error()));
        if (mono_.size() > codec::kAudioRate) mono_.clear();
        return std::nullopt;
    }
    if (++frames_ % kFramesPerReport == 0) log_statistics();
    return *std::move(opus);
}

void AudioSender::log_statistics() {
    fmt::print(stderr, "    [audio] {} opus frames sent (~{}s), peak last 2s={:.3f}, SRC rate={}Hz ch={}\n",
               frames_, frames_ / kFramesPerSecond, std::exchange(peak_, 0.0F), last_rate_, last_channels_);
}

void AudioSender::send(Bytes opus) {
    if (frames_ > last_frame_to_send_) return;
    const auto packet = protocol::AudioOpusPacket::captured(frames_, base::unix_time_us(), std::move(opus));
    auto payload = packet.encode();
    if (!payload) return;
    if (link_.sender.relay_backlog_bytes() > backlog_limit_) {
        if (++dropped_ == 1 || dropped_ % kDropsPerLogLine == 0) {
            fmt::print(stderr, "    [audio] dropped (tcp relay backlog) total={}\n", dropped_);
        }
        return;
    }
    protocol::Frame frame;
    frame.payload_type = protocol::PayloadType::AudioOpus;
    frame.stream_id = protocol::Frame::kSoundStream;
    frame.payload = *std::move(payload);
    if (!link_.seal(frame)) return;
    const bool sent = link_.sender.send_frame(frame, link_.peer).has_value();
    last_sent_ = std::move(frame);
    if (sent && activity_) activity_->sent(base::monotonic_now());
}

/// Sends a copy of the last packet, if requested. The copy is sent slightly later, because packets are often
/// lost in bursts, but before the next packet. Controllers that have already received the packet drop the
/// copy as a duplicate.
void AudioSender::send_copy() {
    if (twice_ && last_sent_) (void)link_.sender.send_frame(*last_sent_, link_.peer);
    last_sent_.reset();
}

}  // namespace quillomar::host

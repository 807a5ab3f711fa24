/*
 * Turns a session's packets into sound. One loop alternates between maintaining the output and
 * handling at most one packet, so the player's own state needs no lock. Decoded samples are
 * clamped and written to a buffer, which the renderer empties in the sound system's callbacks. The
 * only sign of life from that side is the shared callback counter, which the player watches to
 * notice a stalled output. Decoding goes on while no output is open, and its samples are then
 * discarded.
 */
#include "client/audio/audio_player.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

#include "base/rate_limits.h"

namespace quillomar::client {
namespace {

constexpr Duration kMaintenanceInterval = 100ms;
constexpr base::Backoff kRetry{.first = 1s, .max = 8s};
constexpr Duration kStalledFor = 2s;
constexpr Duration kLogEvery = 5s;
// Half a second of sound at the codec's rate.
constexpr std::size_t kMaxQueuedSamples = codec::kAudioRate / 2;
// Numbers of packets
constexpr std::uint64_t kMaxConcealed = 3;  ///< longer gaps can't be concealed
constexpr std::uint64_t kMaxLate = 50;      ///< packets that are further behind belong to a new stream

void log(const std::string& line) { fmt::print(stderr, "    [audio-out] {}\n", line); }

}  // namespace

std::optional<std::uint64_t> LogRateLimiter::allow(Instant now) {
    // The first line passes because last_ is empty. Later, the interval runs from the last line
    // that was allowed, so a steady stream of errors still gets a line through every five seconds.
    if (last_ && now - *last_ < kLogEvery) {
        ++left_out_;
        return std::nullopt;
    }
    last_ = now;
    return std::exchange(left_out_, 0);
}

AudioPlayer::~AudioPlayer() {
    // Closes the output and returns its ticket before the final state is written.
    open_.reset();
    setup_.diagnostics.set_state(AudioState::Closed, "session closed");
}

void AudioPlayer::maintain_output(Instant now) {
    if (!setup_.lifecycle.foreground()) return pause();
    paused_text_.clear();
    if (!open_ && now >= next_attempt_) return open(now);
    if (open_) watch_callbacks(now);
}

void AudioPlayer::pause() {
    // Runs on each pass in the background. Closing the output returns its ticket, which may
    // complete a deferred deactivation and change the note, so the note must be read after this.
    open_.reset();
    failures_ = 0;
    // Lets the first pass in the foreground open an output at once instead of waiting for the rest
    // of a backoff.
    next_attempt_ = {};
    std::string text = "app in background; " + setup_.lifecycle.note();
    // Avoids writing the same state ten times per second. maintain_output() clears the text in the
    // foreground, so the next pause is reported even if its text is the same.
    if (text == paused_text_) return;
    paused_text_ = std::move(text);
    setup_.diagnostics.set_state(AudioState::Paused, paused_text_);
}

void AudioPlayer::open(Instant now) {
    // The app may have moved to the background since foreground() was checked. In that case,
    // neither an attempt nor a failure is counted.
    auto ticket = setup_.lifecycle.take_ticket();
    if (!ticket) return;
    setup_.diagnostics.count(AudioCount::OpenAttempts);
    auto opened = try_open(*std::move(ticket));
    if (!opened) {
        // Successive failures wait 1, 2, 4 and then 8 s, so the attempts are at 0, 1, 3, 7, 15 and
        // 23 s.
        const Duration wait = kRetry.after(++failures_);
        next_attempt_ = now + wait;
        const std::string text = fmt::format("{} (attempt {}, retry in {}s)", opened.error(), failures_,
                                             std::chrono::duration_cast<std::chrono::seconds>(wait).count());
        log("output open failed: " + text);
        return setup_.diagnostics.set_state(has_played_ ? AudioState::Interrupted : AudioState::Disabled,
                                            text);
    }
    open_.emplace(*std::move(opened));
    failures_ = 0;
    setup_.diagnostics.set_state(AudioState::Playing, "");
    // The first output isn't a reopening, but any later one is, including one after a pause.
    if (std::exchange(has_played_, true)) setup_.diagnostics.count(AudioCount::Reopens);
    // The counter continues across outputs, so its current total is the baseline, and the new
    // output gets the full two seconds to make its first callback.
    callbacks_seen_ = setup_.diagnostics.total(AudioCount::RenderCallbacks);
    callback_at_ = now;
}

/// Opens the default output. The error message states which step failed.
std::expected<AudioPlayer::Open, std::string> AudioPlayer::try_open(OutputTicket ticket) {
    const auto device = setup_.output.default_device();
    if (!device) return fail("output device: " + device.error().detail);
    const std::string format = fmt::format("{}Hz x{}", device->sample_rate, device->channels);
    setup_.diagnostics.set_output(format + " " + device->sample_format);
    // The renderer divides by the number of channels, so zero must be refused before it is used.
    if (device->sample_rate == 0 || device->channels == 0) {
        return fail("output config: device reported " + format);
    }
    // On the heap, because the renderer keeps a reference to the buffer, which must stay valid
    // when Open is moved.
    auto sample_buffer = std::make_unique<SampleBuffer>(kMaxQueuedSamples);
    Renderer renderer(*sample_buffer, setup_.diagnostics, setup_.muted, codec::kAudioRate, device->channels);
    // The stream uses the codec's rate rather than the device's; only the number of channels
    // follows the device.
    auto sound = setup_.output.play(
        codec::kAudioRate, device->channels,
        {.render = [renderer](std::span<float> buffer) mutable { renderer.render(buffer); },
         .failed = [&diagnostics = setup_.diagnostics](
                       const std::string& error) { diagnostics.record_stream_error(error); }});
    if (!sound) return fail("build output stream: " + sound.error().detail);
    setup_.diagnostics.set_format(codec::kAudioRate, device->channels);
    log(fmt::format("playback started (device {}Hz x{})", codec::kAudioRate, device->channels));
    // Reverse destruction ends the sound before the buffer it reads from, and returns the ticket
    // last.
    return Open{std::move(ticket), std::move(sample_buffer), *std::move(sound)};
}

void AudioPlayer::watch_callbacks(Instant now) {
    const std::uint64_t callbacks = setup_.diagnostics.total(AudioCount::RenderCallbacks);
    if (std::exchange(callbacks_seen_, callbacks) != callbacks) callback_at_ = now;
    const Duration stalled = now - callback_at_;
    if (stalled < kStalledFor) return;
    open_.reset();
    // The next pass reopens without a backoff; waiting starts only if that attempt fails.
    next_attempt_ = now;
    const std::string text = fmt::format("output callback stopped for {:.1f}s; reopening",
                                         std::chrono::duration<double>(stalled).count());
    log(text);
    setup_.diagnostics.set_state(AudioState::Interrupted, text);
}

void AudioPlayer::play(const protocol::AudioOpusPacket& packet, Instant now) {
    const std::uint64_t next = next_sequence_.value_or(packet.sequence);
    // If 12 is expected, packet 10 is dropped. A number more than 50 behind is accepted as a new
    // stream; the subtraction below then wraps around to a huge value, so nothing is concealed.
    if (packet.sequence < next && next - packet.sequence <= kMaxLate) return;  // its gap was already filled
    next_sequence_ = packet.sequence + 1;
    const std::uint64_t lost = packet.sequence - next;
    // If 9 is expected and 11 arrives, two packets are lost. The first round conceals without
    // data, and the last one gets packet 11, since an Opus packet can carry a spare copy of the
    // frame before it.
    for (std::uint64_t left = lost <= kMaxConcealed ? lost : 0; left > 0; --left) {
        auto samples = decoder_.conceal(left == 1 ? ByteView(packet.opus) : ByteView());
        if (samples) put(*std::move(samples), now);
    }
    // Must follow the concealment, because the decoder's state carries over from frame to frame.
    auto samples = decoder_.decode(packet.opus);
    if (!samples) {
        setup_.diagnostics.count(AudioCount::DecodeErrors);
        if (const auto left_out = decode_log_.allow(now)) {
            log(fmt::format("opus decode dropped: {} ({} similar lines suppressed)",
                            base::debug(samples.error()), *left_out));
        }
        return;
    }
    setup_.diagnostics.count(AudioCount::PacketsDecoded);
    put(*std::move(samples), now);
}

void AudioPlayer::put(std::vector<float> samples, Instant now) {
    // Comes before the check for an output, so clamped samples are counted even if they are then
    // discarded.
    clamp(samples, now);
    if (!open_) return;
    const std::size_t written = open_->sample_buffer->write(samples);
    setup_.diagnostics.count(AudioCount::SamplesOverflowed, samples.size() - written);
}

/// Limits the samples to -1 to 1, which Opus may exceed. Replaces invalid numbers, which would be audible as
/// a bang.
void AudioPlayer::clamp(std::vector<float>& samples, Instant now) {
    std::uint64_t clamped = 0;
    for (float& sample : samples) {
        // NaN and infinities become silence rather than full volume. NaN is unequal to everything,
        // so it passes the comparison below and is counted, too.
        const float sound = std::isfinite(sample) ? std::clamp(sample, -1.0F, 1.0F) : 0.0F;
        if (sound == sample) continue;
        sample = sound;
        ++clamped;
    }
    if (clamped == 0) return;
    setup_.diagnostics.count(AudioCount::SamplesClamped, clamped);
    if (const auto left_out = clamp_log_.allow(now)) {
        log(fmt::format("clamped {} out-of-range decoded samples ({} similar lines suppressed)", clamped,
                        *left_out));
    }
}

void run_playback(base::Channel<protocol::AudioOpusPacket>& packets, platform::SoundOutput& output,
                  const std::atomic<bool>& muted, AudioDiagnostics& diagnostics) {
    auto decoder = codec::OpusDecoder::create();
    if (!decoder) {
        const std::string error = "opus decoder: " + base::debug(decoder.error());
        log("playback disabled: " + error);
        return diagnostics.set_state(AudioState::Disabled, error);
    }
    AudioPlayer player({output, AudioLifecycle::instance(), muted, diagnostics}, *std::move(decoder));
    while (!packets.finished()) {
        player.maintain_output(base::monotonic_now());
        // The timeout keeps the output maintained while no packets arrive.
        const auto packet = packets.recv_until(base::monotonic_now() + kMaintenanceInterval);
        if (packet) player.play(*packet, base::monotonic_now());
    }
}

}  // namespace quillomar::client

#include "sound_latency.h"

#include <algorithm>
#include <cmath>
#include <future>

#include "platform/linux/pulse_inputs.h"
#include "platform/sound_output.h"
#include "viewer.h"

namespace quillomar::e2e {
namespace {

constexpr std::uint32_t kRate = 48'000;
constexpr int kTimes = 8;  // after a first one, which may come before audio has started
constexpr std::size_t kMinSilentSamples = kRate / 20;  // samples of silence after which a beep is over

bool is_loud(float sample) { return sample > 0.2F; }

double milliseconds(Duration duration) { return std::chrono::duration<double, std::milli>(duration).count(); }

}  // namespace

Beeper::Beeper()
    : sound_(platform::own_sound_output()
                 ->play(kRate, 1, {.render = [this](std::span<float> buffer) { beep(buffer); }, .failed = {}})
                 .value()) {}

void Beeper::beep(std::span<float> buffer) {
    for (float& sample : buffer) sample = on_ ? 0.5F * std::sin(phase_ += 0.0576F) : 0;  // 440 Hz
}

void Flash::set_on(bool on) {
    beeper_.set_on(on);
    window_.fill(0, 0, 640, 480, on ? 0xFFFFFF : 0);
    XFlush(window_.display());
}

AudioRecorder::AudioRecorder()
    : capture_(platform::PulseInputs().capture_played({.sample_rate = kRate, .channels = 1}).value()) {}

std::vector<float> AudioRecorder::listen() {
    return std::get<std::vector<float>>(capture_->read(base::monotonic_now() + 5s).value());
}

Instant AudioRecorder::wait_for_beep() {
    while (std::ranges::none_of(listen(), is_loud)) {
    }
    return base::monotonic_now();
}

/// Beeps can have short gaps if the processor is busy.
void AudioRecorder::wait_for_silence() {
    for (std::size_t silent = 0; silent < kMinSilentSamples;) {
        const std::vector<float> received = listen();
        silent = std::ranges::any_of(received, is_loud) ? 0 : silent + received.size();
    }
}

AudioGaps AudioRecorder::measure_gaps(const std::stop_token& stop) {
    constexpr std::size_t kMaxSamplesBetweenWaves =
        kRate / 500;  // two milliseconds; shorter gaps aren't counted
    std::size_t quiet = 0, longest = 0, missing = 0, recorded = 0;
    while (!stop.stop_requested()) {
        const auto chunk = capture_->read(base::monotonic_now() + 100ms);
        if (!chunk) continue;
        for (const float sample : std::get<std::vector<float>>(*chunk)) {
            const bool received = std::abs(sample) > 0.02F;
            if (recorded == 0 && !received) continue;
            ++recorded;
            quiet = received ? 0 : quiet + 1;
            longest = std::max(longest, quiet);
            if (quiet > kMaxSamplesBetweenWaves) ++missing;
        }
    }
    const auto time = [](std::size_t samples) { return Duration(1s) * samples / kRate; };
    return {time(longest), time(missing), time(recorded)};
}

std::vector<double> sound_lags(client::Session& session, Flash& flash, AudioRecorder& at_host,
                               AudioRecorder& at_controller) {
    base::Guarded<bool> bright;
    const Viewer viewer(session, [&](const client::VideoFrame& frame) {
        const std::size_t inside = std::size_t{100} * frame.picture.width + 100;
        bright.set(frame.picture.bgra->at(4 * inside) > 128);
    });
    const auto sees = [&](bool light) {
        bright.wait_until(base::monotonic_now() + 5s, [=](bool now) { return now == light; });
        return base::monotonic_now();
    };
    std::vector<double> lags;
    for (int i = 0; i <= kTimes; ++i) {
        const Instant start = base::monotonic_now();
        flash.set_on(true);
        auto seen = std::async(std::launch::async, sees, true);
        const Instant played = at_host.wait_for_beep();
        const Instant received = at_controller.wait_for_beep();
        const double lag = milliseconds((received - played) - (seen.get() - start));
        if (i > 0) lags.push_back(lag);

        flash.set_on(false);
        sees(false);
        at_host.wait_for_silence();
        at_controller.wait_for_silence();
    }
    return lags;
}

}  // namespace quillomar::e2e

/*
 * Measures how much later sound reaches the controller than the picture does. A Flash switches a
 * white window and a tone together, one Ear listens at the host and one at the controller, and a
 * viewer watches the frames.
 */
#include "sound_lag.h"

#include <algorithm>
#include <cmath>
#include <future>

#include "platform/linux/pulse_inputs.h"
#include "platform/sound_output.h"
#include "viewer.h"

namespace quillomar::e2e {
namespace {

constexpr int kTimes = 8;  // after the first, which may come before the sound has begun

double milliseconds(Duration duration) { return std::chrono::duration<double, std::milli>(duration).count(); }

}  // namespace

Flash::Flash(testing::TestWindow& window)
    : window_(window),
      sound_(
          platform::own_sound_output()
              ->play(48'000, 1, {.render = [this](std::span<float> buffer) { beep(buffer); }, .failed = {}})
              .value()) {}

void Flash::turn(bool on) {
    on_ = on;
    window_.fill(0, 0, 640, 480, on ? 0xFFFFFF : 0);
    // Sends the drawing at once; left in Xlib's buffer, it would make the picture seem slower.
    XFlush(window_.display());
}

void Flash::beep(std::span<float> buffer) {
    // At 48,000 samples a second, 0.0576 radians each make 2765 radians, or 440 turns. The peak of
    // 0.5 is well above the 0.2 that hears() looks for.
    for (float& sample : buffer) sample = on_ ? 0.5F * std::sin(phase_ += 0.0576F) : 0;  // 440 Hz
}

Ear::Ear() : capture_(platform::PulseInputs().capture_played({}).value()) {}

Instant Ear::hears(bool beep) {
    while (true) {
        const auto chunk = capture_->read(base::monotonic_now() + 5s).value();
        const auto& samples = std::get<std::vector<float>>(chunk);
        // Empty chunks are skipped because they have no maximum. The time is that of a whole
        // chunk's arrival, which limits the precision.
        if (!samples.empty() && (std::ranges::max(samples) > 0.2F) == beep) return base::monotonic_now();
    }
}

std::vector<double> sound_lags(client::Session& session, Flash& flash, Ear& at_host, Ear& at_controller) {
    base::Guarded<bool> bright;
    const Viewer viewer(session, [&](const client::VideoFrame& frame) {
        const std::size_t inside = std::size_t{100} * frame.picture.width + 100;
        bright.set(frame.picture.bgra->at(4 * inside) > 128);
    });
    std::vector<double> lags;
    for (int i = 0; i <= kTimes; ++i) {
        const bool on = i % 2 == 0;
        const Instant start = base::monotonic_now();
        flash.turn(on);
        // Watches on a thread of its own, since hears() blocks and would delay the time taken for
        // the picture.
        auto seen = std::async(std::launch::async, [&] {
            bright.wait_until(start + 5s, [&](bool now) { return now == on; });
            return base::monotonic_now();
        });
        const Instant played = at_host.hears(on);
        const Instant heard = at_controller.hears(on);
        // If the sound takes 150 ms from host to controller and the picture 120 ms, the lag is 30;
        // a negative value means that the sound came first.
        const double lag = milliseconds((heard - played) - (seen.get() - start));
        if (i > 0) lags.push_back(lag);
    }
    return lags;
}

}  // namespace quillomar::e2e

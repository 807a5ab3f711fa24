#pragma once

#include <memory>
#include <vector>

#include "client/session/session.h"
#include "platform/sound_inputs.h"
#include "platform/testing/test_window.h"

namespace quillomar::e2e {

/// Plays beeps on the PULSE_SERVER at the time of its construction.
class Beeper {
 public:
    Beeper();
    void set_on(bool on) { on_ = on; }

 private:
    void beep(std::span<float> buffer);

    std::atomic<bool> on_ = false;
    float phase_ = 0;
    std::unique_ptr<platform::PlayingSound> sound_;
};

/// Flashes a window and beeps at the same time.
class Flash {
 public:
    explicit Flash(testing::TestWindow& window) : window_(window) {}

    void set_on(bool on);

 private:
    testing::TestWindow& window_;
    Beeper beeper_;
};

/// The gaps in a continuous beep.
struct AudioGaps {
    Duration longest{}, total{}, recorded{};
};

/// Records what is played on the PULSE_SERVER at the time of its construction.
class AudioRecorder {
 public:
    AudioRecorder();
    Instant wait_for_beep();
    /// Blocks until a beep is completely over.
    void wait_for_silence();
    /// Records from the start of the first beep until a stop is requested.
    AudioGaps measure_gaps(const std::stop_token& stop);

 private:
    std::vector<float> listen();

    std::unique_ptr<platform::SoundCapture> capture_;
};

/// Returns how much later than its video frame a controller's user hears the host's audio, in milliseconds.
/// Returns one value per flash and beep of the host.
std::vector<double> sound_lags(client::Session& session, Flash& flash, AudioRecorder& at_host,
                               AudioRecorder& at_controller);

}  // namespace quillomar::e2e

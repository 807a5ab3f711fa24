#pragma once

#include <memory>
#include <vector>

#include "client/live/session.h"
#include "platform/sound_inputs.h"
#include "platform/testing/test_window.h"

namespace quillomar::e2e {

/// A program that beeps at the PULSE_SERVER of the moment when it was made.
class Beeper {
 public:
    Beeper();
    void turn(bool on) { on_ = on; }

 private:
    void beep(std::span<float> buffer);

    std::atomic<bool> on_ = false;
    float phase_ = 0;
    std::unique_ptr<platform::PlayingSound> sound_;
};

/// One that flashes at the same time.
class Flash {
 public:
    explicit Flash(testing::TestWindow& window) : window_(window) {}

    void turn(bool on);

 private:
    testing::TestWindow& window_;
    Beeper beeper_;
};

/// What is missing of a beep that never ends.
struct Silence {
    Duration longest{}, all{}, listened{};
};

/// Hears what is played at the PULSE_SERVER of the moment when it was made.
class Ear {
 public:
    Ear();
    Instant hears_beep();
    /// Until nothing more of a beep can come.
    void hears_silence();
    /// Listens until it is stopped, from the first beep on.
    Silence silence(const std::stop_token& stop);

 private:
    std::vector<float> listen();

    std::unique_ptr<platform::SoundCapture> capture_;
};

/// How much later than the picture the controller's user hears a host's sound, in milliseconds, each time
/// that the host flashes and beeps.
std::vector<double> sound_lags(client::Session& session, Flash& flash, Ear& at_host, Ear& at_controller);

}  // namespace quillomar::e2e

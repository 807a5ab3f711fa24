#pragma once

#include <memory>
#include <vector>

#include "client/live/session.h"
#include "platform/sound_inputs.h"
#include "platform/testing/test_window.h"

namespace quillomar::e2e {

/// A program on the host that beeps and flashes at the same time.
class Flash {
 public:
    /// Beeps at the PULSE_SERVER of this moment.
    explicit Flash(testing::TestWindow& window);

    void turn(bool on);

 private:
    void beep(std::span<float> buffer);

    testing::TestWindow& window_;
    std::atomic<bool> on_ = false;
    float phase_ = 0;
    std::unique_ptr<platform::PlayingSound> sound_;
};

/// Hears what is played at the PULSE_SERVER of the moment when it was made.
class Ear {
 public:
    Ear();
    Instant hears_beep();
    /// Until nothing more of a beep can come.
    void hears_silence();

 private:
    std::vector<float> listen();

    std::unique_ptr<platform::SoundCapture> capture_;
};

/// How much later than the picture the controller's user hears a host's sound, in milliseconds, each time
/// that the host flashes and beeps.
std::vector<double> sound_lags(client::Session& session, Flash& flash, Ear& at_host, Ear& at_controller);

}  // namespace quillomar::e2e

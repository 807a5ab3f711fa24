#pragma once

#include <functional>

#include "base/background_writer.h"
#include "base/clock.h"
#include "base/guarded.h"
#include "host/relays/relay_state_files.h"
#include "protocol/relay/relay_fields.h"

namespace quillomar::host {

/// Returns the timestamps for messages to relays. Relays reject a message that isn't newer than the previous
/// one, so the timestamps keep growing even if the clock is set back, and even if the host restarts in the
/// meantime. Thread-safe. Doesn't block.
class RelayClock {
 public:
    explicit RelayClock(std::function<std::uint64_t()> unix_time_us = base::unix_time_us)
        : unix_time_us_(std::move(unix_time_us)), last_(load_last_relay_time()) {}

    /// Returns a later time than before, unless relays have rejected the previous one because it was too far
    /// in the future.
    std::uint64_t now_us() {
        return last_.change([&](std::uint64_t& last) {
            const std::uint64_t now = unix_time_us_();
            const bool accepted = last >= now && last - now < protocol::kMessageLifetimeUs;
            last = accepted ? last + 1 : now;
            writer_.write([time = last] { save_last_relay_time(time); });
            return last;
        });
    }

 private:
    const std::function<std::uint64_t()> unix_time_us_;
    base::Guarded<std::uint64_t> last_;
    base::BackgroundWriter writer_;
};

}  // namespace quillomar::host

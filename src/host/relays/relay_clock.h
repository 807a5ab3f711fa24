#pragma once

#include <functional>

#include "base/clock.h"
#include "base/guarded.h"
#include "base/late_writer.h"
#include "host/relays/relay_state_files.h"

namespace quillomar::host {

/// What a host and its relays tell each other counts only so long before and after its time.
constexpr std::uint64_t kMessageLifetimeUs = 300'000'000;

/// The time that this host tells its relays. They take nothing that is older than what they heard last, so a
/// clock that was ahead and is set right would keep the host away from them for as long, also when the host has
/// restarted meanwhile. Any thread may ask.
class RelayClock {
 public:
    explicit RelayClock(std::function<std::uint64_t()> unix_time_us = base::unix_time_us)
        : unix_time_us_(std::move(unix_time_us)), last_(load_told_time()) {}

    /// Later than all that it said before, unless that lies so far ahead that no relay has taken it.
    std::uint64_t now_us() {
        const std::uint64_t told = last_.change([&](std::uint64_t& last) {
            const std::uint64_t now = unix_time_us_();
            const bool taken = last >= now && last - now < kMessageLifetimeUs;
            return last = taken ? last + 1 : now;
        });
        writer_.write([told] { save_told_time(told); });
        return told;
    }

 private:
    const std::function<std::uint64_t()> unix_time_us_;
    base::Guarded<std::uint64_t> last_;
    base::LateWriter writer_;  // of it
};

}  // namespace quillomar::host

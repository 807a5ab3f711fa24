#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "base/guarded.h"
#include "base/thread.h"
#include "client/session/session.h"

namespace quillomar::e2e {

/// Median and 95th percentile of a measurement, in milliseconds.
struct Spread {
    double median = 0;
    double percentile_95 = 0;
};
Spread spread_of(std::vector<double> milliseconds);

/// Receives the video frames of a session as soon as they arrive, like the app's window.
class Viewer {
 public:
    struct Seen {
        std::optional<client::VideoFrame> newest;
        std::uint64_t pictures = 0;
        Instant first_at{}, last_at{};
        /// Time from the capture until here, in milliseconds; host and controller share a clock.
        std::vector<double> latencies;
        std::optional<std::string> lost;  ///< why no more frames can arrive
    };

    /// `on_picture` is called on the viewer's thread.
    explicit Viewer(
        client::Session& session, std::function<void(const client::VideoFrame&)> on_picture = [](auto&) {});

    Seen seen() const { return seen_.get(); }
    /// Blocks until more than `before` frames have arrived. Returns false at the deadline, or if the session
    /// has ended.
    bool wait_for_frame(Instant deadline, std::uint64_t before = 0);

 private:
    void watch(client::Session& session, const std::function<void(const client::VideoFrame&)>& on_picture,
               const std::stop_token& stop);

    base::Guarded<Seen> seen_;
    base::Thread thread_;
};

}  // namespace quillomar::e2e

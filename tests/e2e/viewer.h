#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "base/guarded.h"
#include "base/thread.h"
#include "client/live/session.h"

namespace quillomar::e2e {

/// The middle and the slow end of what was measured, in milliseconds.
struct Spread {
    double median = 0;
    double percentile_95 = 0;
};
Spread spread_of(std::vector<double> milliseconds);

/// Takes the pictures of a session as soon as they come, like the app's window.
class Viewer {
 public:
    struct Seen {
        std::optional<client::VideoFrame> newest;
        std::uint64_t pictures = 0;
        Instant first_at{}, last_at{};
        std::vector<double> latencies;    ///< from capture to here; host and controller share a clock
        std::optional<std::string> lost;  ///< why there are no more pictures
    };

    /// `on_picture` runs on the viewer's own thread.
    explicit Viewer(
        client::Session& session, std::function<void(const client::VideoFrame&)> on_picture = [](auto&) {});

    Seen seen() const { return seen_.get(); }
    /// Waits until there were more than `before` pictures. False when none has come in time, or the session
    /// is over.
    bool wait_for_picture(Instant deadline, std::uint64_t before = 0);

 private:
    void watch(client::Session& session, const std::function<void(const client::VideoFrame&)>& on_picture,
               const std::stop_token& stop);

    base::Guarded<Seen> seen_;
    base::Thread thread_;
};

}  // namespace quillomar::e2e

#include "viewer.h"

#include <algorithm>

#include "base/debug_form.h"

namespace quillomar::e2e {

Spread spread_of(std::vector<double> milliseconds) {
    if (milliseconds.empty()) return {};
    std::sort(milliseconds.begin(), milliseconds.end());
    return {milliseconds[milliseconds.size() / 2], milliseconds[milliseconds.size() * 95 / 100]};
}

Viewer::Viewer(client::Session& session, std::function<void(const client::VideoFrame&)> on_picture)
    : thread_(base::Thread::start("viewer", [this, &session, on_picture = std::move(on_picture)](
                                                const std::stop_token& stop) {
                  watch(session, on_picture, stop);
              }).value()) {}

bool Viewer::wait_for_frame(Instant deadline, std::uint64_t before) {
    return seen_.wait_until(deadline, [=](const Seen& seen) {
        return seen.pictures > before || seen.lost;
    }) && seen_.read([=](const Seen& seen) { return seen.pictures > before; });
}

void Viewer::watch(client::Session& session, const std::function<void(const client::VideoFrame&)>& on_picture,
                   const std::stop_token& stop) {
    while (!stop.stop_requested()) {
        auto frame = session.receive_video_frame_bounded(50ms);
        const Instant now = base::monotonic_now();
        if (const auto lost = session.link_status().lost) {
            seen_.change([&](Seen& seen) { seen.lost = base::debug(*lost); });
            return;
        }
        if (!frame || !*frame) continue;
        on_picture(**frame);
        const double latency =
            (static_cast<double>(base::unix_time_us()) - static_cast<double>((*frame)->captured_us)) / 1000;
        seen_.change([&](Seen& seen) {
            if (seen.pictures++ == 0) seen.first_at = now;
            seen.last_at = now;
            const bool only_sharper = seen.newest && seen.newest->captured_us == (*frame)->captured_us;
            if (!only_sharper) seen.latencies.push_back(latency);
            seen.newest = **std::move(frame);
        });
    }
}

}  // namespace quillomar::e2e

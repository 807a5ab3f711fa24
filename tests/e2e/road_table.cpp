#include "road_table.h"

#include <fmt/format.h>

#include "program.h"
#include "scene_player.h"
#include "spoiling_proxy.h"
#include "viewer.h"

namespace quillomar::e2e {
namespace {

constexpr double kReadable = 20, kSharp = 4;  // of blur_of_text()

struct Road {
    const char* name;
    Spoiling spoiling;
    std::uint32_t other_kbps = 0;  ///< every ten seconds it changes to this rate, or back
    Duration length = 20s;
};

const Road kRoads[] = {
    {"1 Mbit/s, 1 s queue", {.kbps = 1000, .queue = 1s}},
    {"2 Mbit/s, 0.5 s queue", {.kbps = 2000, .queue = 500ms}},
    {"5 Mbit/s, 0.3 s queue", {.kbps = 5000, .queue = 300ms}},
    {"10 Mbit/s, 0.1 s queue", {.kbps = 10'000, .queue = 100ms}},
    {"20 Mbit/s, 150 ms, 2 % loss", {.loss = 0.02, .delay = 150ms, .kbps = 20'000, .queue = 200ms}},
    {"20 and 2 Mbit/s by turns", {.kbps = 20'000, .queue = 300ms}, 2000, 60s},
    {"10 Mbit/s with a download", {.kbps = 10'000, .queue = 100ms, .download = true}, 0, 100s},
    {"fast", {}},
};

double milliseconds(Duration duration) { return std::chrono::duration<double, std::milli>(duration).count(); }

/// What was seen of one activity.
struct Seen {
    std::vector<double> delays;           ///< from a change to its picture
    std::vector<double> readable, sharp;  ///< from a change to a picture of that quality
    double pictures_per_second = 0;
    double longest_gap = 0;
};

Seen watch(
    client::Session& session, const char* activity, Duration length,
    const std::function<void()>& every_ten_seconds = [] {}) {
    struct Watched {
        Seen seen;
        std::optional<Instant> change;
        Instant newest{};
        int pictures = 0;
    };
    const Program player({"/proc/self/exe", activity});
    base::Guarded<Watched> watched;
    {
        Viewer viewer(session, [&](const client::VideoFrame& frame) {
            const Instant now = base::monotonic_now();
            const auto change = time_shown_in(frame.picture);
            const double blur = activity == std::string_view("pages") ? blur_of_text(frame.picture) : 0;
            watched.change([&](Watched& state) {
                Seen& seen = state.seen;
                if (!change) return;
                const double delay = milliseconds(now - *change);
                if (change != state.change) {
                    if (state.pictures++ > 0) {
                        seen.longest_gap = std::max(seen.longest_gap, milliseconds(now - state.newest));
                    }
                    state.newest = now;
                    state.change = change;
                    seen.delays.push_back(delay);
                }
                const auto count = seen.delays.size();
                if (seen.readable.size() < count && blur < kReadable) seen.readable.resize(count, delay);
                if (seen.sharp.size() < count && blur < kSharp) seen.sharp.resize(count, delay);
            });
        });
        const Instant end = base::monotonic_now() + length;
        for (Instant now = base::monotonic_now(); now < end; now = base::monotonic_now()) {
            std::this_thread::sleep_for(std::min<Duration>(end - now, 10s));
            every_ten_seconds();
        }
        if (const auto lost = viewer.seen().lost) fmt::print("lost: {}\n", *lost);
    }
    const Watched all = watched.get();
    Seen seen = all.seen;
    seen.pictures_per_second = all.pictures / std::chrono::duration<double>(length).count();
    return seen;
}

std::string figure(double value) { return fmt::format("{:.0f}", value); }
std::string worst(const std::vector<double>& values) {
    return values.empty() ? "-" : figure(*std::max_element(values.begin(), values.end()));
}

}  // namespace

void print_roads(const std::string& host, std::string_view only,
                 const std::function<std::unique_ptr<client::Session>(const std::string&)>& connect) {
    constexpr const char* kRow = "{:28}{:>8}{:>9}{:>7}{:>11}{:>7}{:>7}{:>9}{:>7}\n";
    fmt::print(kRow, "", "first", "typing", "", "scrolling", "", "page", "", "");
    fmt::print(kRow, "milliseconds", "picture", "median", "95 %", "a second", "gap", "there", "readable",
               "sharp");
    for (const Road& road : kRoads) {
        if (std::string_view(road.name).find(only) == std::string_view::npos) continue;
        SpoilingProxy proxy(host, road.spoiling);
        const Instant start = base::monotonic_now();
        const auto session = connect(proxy.address());
        Duration first{};
        {
            Viewer viewer(*session);
            viewer.wait_for_picture(start + 30s);
            first = base::monotonic_now() - start;
        }
        bool other = false;
        const auto change_rate = [&] {
            if (road.other_kbps == 0) return;
            other = !other;
            proxy.carry(other ? road.other_kbps : road.spoiling.kbps);
        };
        const Seen typing = watch(*session, "typing", 6s);
        const std::uint64_t downloaded = proxy.downloaded_bytes();
        const Seen scrolling = watch(*session, "scrolling", road.length - 14s, change_rate);
        const double download = static_cast<double>(proxy.downloaded_bytes() - downloaded) / 125e3 /
                                std::chrono::duration<double>(road.length - 14s).count();
        const Seen pages = watch(*session, "pages", 13s);
        const Spread keys = spread_of(typing.delays);
        fmt::print(kRow, road.name, figure(milliseconds(first)), figure(keys.median),
                   figure(keys.percentile_95), fmt::format("{:.1f}", scrolling.pictures_per_second),
                   figure(scrolling.longest_gap), worst(pages.delays), worst(pages.readable),
                   worst(pages.sharp));
        if (road.spoiling.download) fmt::print("{:28}the download gets {:.1f} Mbit/s\n", "", download);
        std::fflush(stdout);
    }
}

}  // namespace quillomar::e2e

#include <fmt/format.h>

#include <fstream>
#include <future>

#include "fault_injection_proxy.h"
#include "fetch.h"
#include "path_benchmark.h"
#include "platform/testing/sound_server.h"
#include "program.h"
#include "scene_player.h"
#include "sound_latency.h"
#include "viewer.h"

namespace quillomar::e2e {
namespace {

constexpr double kReadable = 20, kSharp = 4;  // limits for blur_of_text()

struct NetworkPath {
    const char* name;
    NetworkFaults faults;
    std::uint32_t other_kbps = 0;  ///< if set, the bandwidth alternates between both values every ten seconds
    Duration length = 20s;
    bool sound = false;          ///< plays audio all the time
    std::size_t file_bytes = 0;  ///< size of a file that is downloaded while text is typed
};

const NetworkPath kPaths[] = {
    {"1 Mbit/s, 1 s queue", {.kbps = 1000, .queue = 1s}},
    {"1.2 Mbit/s, 0.2 s queue", {.kbps = 1200, .queue = 200ms}},
    {"2 Mbit/s, 0.5 s queue", {.kbps = 2000, .queue = 500ms}},
    {"5 Mbit/s, 0.3 s queue", {.kbps = 5000, .queue = 300ms}},
    {.name = "5 Mbit/s, file transfer", .faults = {.kbps = 5000, .queue = 300ms}, .file_bytes = 4'000'000},
    {"10 Mbit/s, 0.1 s queue", {.kbps = 10'000, .queue = 100ms}},
    {.name = "20 Mbit/s, 150 ms, 2 % loss",
     .faults = {.loss = 0.02, .delay = 150ms, .kbps = 20'000, .queue = 200ms},
     .sound = true},
    {"alternating 20 and 2 Mbit/s", {.kbps = 20'000, .queue = 300ms}, 2000, 60s},
    {"10 Mbit/s, other download", {.kbps = 10'000, .queue = 100ms, .download = true}, 0, 5min},
    {"fast", {}},
};

double milliseconds(Duration duration) { return std::chrono::duration<double, std::milli>(duration).count(); }

/// Results for one activity.
struct Seen {
    std::vector<double> delays;           ///< time from each change until its video frame
    std::vector<double> readable, sharp;  ///< time from each change until a frame of this quality
    double frames_per_second = 0;
    double longest_gap = 0;
};

Seen watch(
    client::Session& session, const char* activity, Duration length,
    const std::function<void()>& every_ten_seconds = [] {}) {
    struct Watched {
        Seen seen;
        std::optional<Instant> change;
        Instant first{}, newest{};
        int pictures = 0;
    };
    const Instant start = base::monotonic_now(), end = start + length;
    const Program player({"/proc/self/exe", activity});
    base::Guarded<Watched> watched;
    {
        Viewer viewer(session, [&](const client::VideoFrame& frame) {
            const Instant now = base::monotonic_now();
            const auto change = time_shown_in(frame.picture);
            const double blur = activity == std::string_view("pages") ? blur_of_text(frame.picture) : 0;
            watched.change([&](Watched& state) {
                Seen& seen = state.seen;
                if (!change || *change < start) return;  // a frame from before the start
                const double delay = milliseconds(now - *change);
                if (change != state.change) {
                    if (state.pictures++ > 0) {
                        seen.longest_gap = std::max(seen.longest_gap, milliseconds(now - state.newest));
                    } else {
                        state.first = now;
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
        for (Instant now = base::monotonic_now(); now < end; now = base::monotonic_now()) {
            std::this_thread::sleep_for(std::min<Duration>(end - now, 10s));
            every_ten_seconds();
        }
        if (const auto lost = viewer.seen().lost) fmt::print("lost: {}\n", *lost);
    }
    const Watched all = watched.get();
    Seen seen = all.seen;
    if (all.pictures > 0) seen.frames_per_second = 1e3 * all.pictures / milliseconds(end - all.first);
    return seen;
}

/// Returns megabits per second.
double fetch_file(client::Session& session, const std::filesystem::path& shared, std::size_t bytes) {
    std::filesystem::remove_all(shared / "fetched");
    std::ofstream(shared / "file").close();
    std::filesystem::resize_file(shared / "file", bytes);
    const Instant start = base::monotonic_now();
    if (const auto fetched = fetch(session, "file", shared / "fetched"); !fetched) {
        fmt::print("The file transfer failed: {}\n", fetched.error());
        return 0;
    }
    return static_cast<double>(bytes) / 125 / milliseconds(base::monotonic_now() - start);
}

std::string figure(double value) { return fmt::format("{:.0f}", value); }
std::string worst(const std::vector<double>& values) {
    return values.empty() ? "-" : figure(*std::max_element(values.begin(), values.end()));
}

}  // namespace

void print_path_benchmark(const BenchHost& host, std::string_view only) {
    constexpr const char* kRow = "{:28}{:>8}{:>9}{:>7}{:>11}{:>7}{:>7}{:>9}{:>7}\n";
    fmt::print(kRow, "", "first", "typing", "", "scrolling", "", "page", "", "");
    fmt::print(kRow, "milliseconds", "frame", "median", "95 %", "per second", "gap", "shown", "readable",
               "sharp");
    Beeper beeper;
    const testing::SoundServer own_speakers;
    AudioRecorder recorder;
    for (const NetworkPath& path : kPaths) {
        if (std::string_view(path.name).find(only) == std::string_view::npos) continue;
        beeper.set_on(path.sound);
        FaultInjectionProxy proxy(host.address, path.faults);
        std::optional<Program> desktop(std::in_place, std::vector<std::string>{"/proc/self/exe", "still"});
        std::this_thread::sleep_for(1s);  // until the window is drawn
        const Instant start = base::monotonic_now();
        const auto session = host.connect(proxy.address());
        Duration first{};
        {
            Viewer viewer(*session);
            viewer.wait_for_frame(start + 30s);
            first = base::monotonic_now() - start;
        }
        desktop.reset();
        bool other = false;
        const auto change_rate = [&] {
            if (path.other_kbps == 0) return;
            other = !other;
            proxy.set_bandwidth(other ? path.other_kbps : path.faults.kbps);
        };
        std::promise<AudioGaps> gaps;
        std::optional<std::jthread> listener;
        if (path.sound) {
            listener.emplace(
                [&](const std::stop_token& stop) { gaps.set_value(recorder.measure_gaps(stop)); });
        }
        std::future<double> file_mbps;
        if (path.file_bytes > 0) {
            file_mbps = std::async(std::launch::async,
                                   [&] { return fetch_file(*session, host.shared, path.file_bytes); });
        }
        const Seen typing = watch(*session, "typing", 6s);
        const double file = file_mbps.valid() ? file_mbps.get() : 0;
        const std::uint64_t downloaded = proxy.downloaded_bytes();
        const Seen scrolling = watch(*session, "scrolling", path.length - 14s, change_rate);
        const double download = static_cast<double>(proxy.downloaded_bytes() - downloaded) / 125e3 /
                                std::chrono::duration<double>(path.length - 14s).count();
        const Seen pages = watch(*session, "pages", 13s);
        // Skip the first letters, because they wait until the windows have been received.
        const std::size_t first_letters = std::min<std::size_t>(typing.delays.size(), 16);
        const Spread keys = spread_of({typing.delays.begin() + first_letters, typing.delays.end()});
        fmt::print(kRow, path.name, figure(milliseconds(first)), figure(keys.median),
                   figure(keys.percentile_95), fmt::format("{:.1f}", scrolling.frames_per_second),
                   figure(scrolling.longest_gap), worst(pages.delays), worst(pages.readable),
                   worst(pages.sharp));
        if (path.faults.download) fmt::print("{:28}other download: {:.1f} Mbit/s\n", "", download);
        if (path.file_bytes > 0) fmt::print("{:28}file transfer: {:.1f} Mbit/s\n", "", file);
        if (listener) {
            listener.reset();
            const AudioGaps audio = gaps.get_future().get();
            fmt::print("{:28}audio is missing for {:.1f} % of the time, for up to {:.0f} ms\n", "",
                       100 * milliseconds(audio.total) / milliseconds(audio.recorded),
                       milliseconds(audio.longest));
        }
        std::fflush(stdout);
    }
}

}  // namespace quillomar::e2e

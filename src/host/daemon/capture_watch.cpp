#include "host/daemon/capture_watch.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>
#include <thread>

#include "platform/screen_lock.h"

namespace quillomar::host {
namespace {

constexpr std::uint32_t kFrameRate = 30;

int fail_with(std::string_view reason) {
    fmt::print(stderr, "capture-watch FAIL: {}\n", reason);
    return 2;
}

std::string_view screen_lock() {
    const auto locked = platform::screen_locked();
    if (!locked) return "unknown (no GUI session)";
    return *locked ? "YES" : "no";
}

/// Returns a hash of about 4096 bytes of the picture, or std::nullopt if the picture is black.
std::optional<std::uint64_t> fingerprint(const Bytes& pixels) {
    constexpr std::size_t kSamples = 4096;
    const std::size_t step = std::max<std::size_t>(pixels.size() / kSamples, 1);
    std::uint64_t hash = 0x14650fb0739d0383;
    bool blank = true;
    for (std::size_t at = 0; at < pixels.size(); at += step) {
        hash = (hash ^ pixels[at]) * 0x100000001b3;
        blank &= pixels[at] == 0 || at % 4 == 3;  // alpha is 255 even in black pixels
    }
    return blank ? std::nullopt : std::optional(hash);
}

/// Statistics of the frames that were captured in one second.
struct Count {
    std::uint64_t frames = 0, nonblank = 0, errors = 0;
    std::set<std::uint64_t> pictures;
    std::string last_error;

    void add(const std::expected<CapturedFrame, CaptureError>& frame) {
        if (!frame) {
            ++errors;
            last_error = "last_error=" + base::debug(frame.error());
            return;
        }
        ++frames;
        if (const auto picture = fingerprint(*frame->pixels)) {
            ++nonblank;
            pictures.insert(*picture);
        }
    }
};

void wiggle_pointer(PlatformBackend& backend, std::uint64_t second) {
    const auto moved = backend.mouse({.x = static_cast<std::int32_t>(200 + 40 * (second % 7)),
                                      .y = static_cast<std::int32_t>(200 + 40 * (second % 5))});
    if (!moved) fmt::print("    [wiggle] inject_mouse FAILED: {}\n", base::debug(moved.error()));
}

}  // namespace

int run_capture_watch(BackendKind kind, std::chrono::seconds duration, bool wiggle) {
    const auto backend = create_backend(kind);
    if (!backend) return fail_with(backend.error());
    const auto displays = (*backend)->list_displays();
    if (!displays) return fail_with("list_displays: " + base::debug(displays.error()));
    fmt::print("  displays visible from here: {}\n", displays->size());
    for (const DisplayInfo& display : *displays) {
        fmt::print("    - {} ({}x{} physical, primary={})\n", display.name, display.pixel_width,
                   display.pixel_height, display.primary);
    }
    if (displays->empty()) return fail_with("no displays");
    const auto primary = std::ranges::find(*displays, true, &DisplayInfo::primary);
    const DisplayInfo& display = primary != displays->end() ? *primary : displays->front();
    fmt::print("== capture-watch: {} on {} ({}x{}) for {}s ==\n", display_name(kind), display.name,
               display.width, display.height, duration.count());
    fmt::print("  screen locked at start: {}\n", screen_lock());
    const auto stream = (*backend)->start_video(
        display.id, {.width = display.pixel_width, .height = display.pixel_height, .frame_rate = kFrameRate});
    if (!stream) {
        fmt::print("start_capture REFUSED: {}\n", base::debug(stream.error()));
        return 1;
    }

    std::uint64_t frames = 0, nonblank = 0, pictures = 0, seconds = 0;
    Count second;
    const Instant start = base::monotonic_now();
    Instant next_tick = start + 1s;
    while (base::monotonic_now() - start < duration) {
        second.add((*stream)->next_frame());
        if (const Instant now = base::monotonic_now(); now >= next_tick) {
            next_tick = now + 1s;
            ++seconds;
            if (wiggle) wiggle_pointer(**backend, seconds);
            fmt::print(
                "[{:>3}s] frames={:<5} nonblank={:<5} blank={:<3} distinct_pictures={:<4} errors={:<4} {}\n",
                seconds, second.frames, second.nonblank, second.frames - second.nonblank,
                second.pictures.size(), second.errors, second.last_error);
            std::fflush(stdout);
            frames += second.frames;
            nonblank += second.nonblank;
            pictures += second.pictures.size();
            second = {};
        }
        std::this_thread::sleep_for(5ms);
    }
    frames += second.frames;
    nonblank += second.nonblank;
    fmt::print("  screen locked at end:   {}\n", screen_lock());
    fmt::print("== done: {} frames ({} non-blank), {} distinct pictures over {}s ==\n", frames, nonblank,
               pictures, duration.count());
    return nonblank > 0 ? 0 : 1;
}

}  // namespace quillomar::host

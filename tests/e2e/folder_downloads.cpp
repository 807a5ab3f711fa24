#include <fmt/format.h>

#include <fstream>

#include "base/files.h"
#include "fault_injection_proxy.h"
#include "fetch.h"
#include "path_benchmark.h"
#include "program.h"
#include "viewer.h"

namespace quillomar::e2e {
namespace {

namespace fs = std::filesystem;

constexpr struct {
    const char* name;
    NetworkFaults faults;
} kNetworks[] = {
    {"256 kbit/s", {.kbps = 256, .queue = 1s}},
    {"256 kbit/s, 100 ms, 1 % loss", {.loss = 0.01, .delay = 100ms, .kbps = 256, .queue = 1s}},
    {"256 kbit/s, 100 ms, 5 % loss", {.loss = 0.05, .delay = 100ms, .kbps = 256, .queue = 1s}},
    {"1 Mbit/s, 300 ms, 1 % loss", {.loss = 0.01, .delay = 300ms, .kbps = 1000, .queue = 500ms}},
    {"1 Mbit/s, 100 ms, 5 % loss", {.loss = 0.05, .delay = 100ms, .kbps = 1000, .queue = 500ms}},
    {"10 Mbit/s, 150 ms, 5 % loss", {.loss = 0.05, .delay = 150ms, .kbps = 10'000, .queue = 200ms}},
    {"fast", {}},
};

constexpr int kFiles = 24;
constexpr std::size_t kBytesPerStep = 1700;  // difference in size between a file and the next one

void create_files(const fs::path& folder) {
    fs::remove_all(folder);
    fs::create_directories(folder);
    for (int i = 0; i < kFiles; ++i) {
        std::ofstream file(folder / std::to_string(i), std::ios::binary);
        for (std::size_t byte = 0; byte < i * kBytesPerStep; ++byte)
            file.put(static_cast<char>(byte * byte >> 7));
    }
}

int count_arrived(const fs::path& sent, const fs::path& received) {
    const auto is_there = [&](const fs::directory_entry& entry) {
        constexpr std::size_t kLimit = 1 << 20;
        const auto copy = base::read_file(received / entry.path().filename(), kLimit);
        return copy && *copy == base::read_file(entry.path(), kLimit).value();
    };
    return static_cast<int>(std::ranges::count_if(fs::directory_iterator(sent), is_there));
}

}  // namespace

void print_folder_downloads(const BenchHost& host, std::string_view only) {
    constexpr const char* kRow = "{:32}{:>10}{:>10}{:>18}\n";
    fmt::print("\nA folder of {} files, {} KB, next to a scrolling desktop\n", kFiles,
               kFiles * (kFiles - 1) / 2 * kBytesPerStep / 1000);
    fmt::print(kRow, "", "arrived", "seconds", "frames per second");
    const fs::path sent = host.shared / "folder", received = host.shared / "received";
    for (const auto& [name, faults] : kNetworks) {
        if (std::string_view(name).find(only) == std::string_view::npos) continue;
        create_files(sent);
        fs::remove_all(received);
        const FaultInjectionProxy proxy(host.address, faults);
        const Program desktop({"/proc/self/exe", "scrolling"});
        const auto session = host.connect(proxy.address());
        Viewer viewer(*session);
        viewer.wait_for_frame(base::monotonic_now() + 30s);
        const std::uint64_t frames_before = viewer.seen().pictures;
        const Instant start = base::monotonic_now();
        const auto fetched = fetch(*session, "folder", received);
        const double seconds = std::chrono::duration<double>(base::monotonic_now() - start).count();
        const auto frames = static_cast<double>(viewer.seen().pictures - frames_before);
        fmt::print(kRow, name, fmt::format("{}/{}", count_arrived(sent, received / "folder"), kFiles),
                   fmt::format("{:.1f}", seconds), fmt::format("{:.1f}", frames / seconds));
        if (!fetched) fmt::print("{:32}{}\n", "", fetched.error());
        std::fflush(stdout);
    }
    fs::remove_all(sent);
    fs::remove_all(received);
}

}  // namespace quillomar::e2e

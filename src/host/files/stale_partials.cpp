#include "host/files/stale_partials.h"

#include <unistd.h>

#include <fcntl.h>

#include "base/clock.h"
#include "host/files/inbound_file.h"

namespace quillomar::host {
namespace {

constexpr std::int64_t kSecondsUntilStale = 40;
/// Limited because all parent folders remain open.
constexpr int kMaxDepth = 64;

std::size_t sweep(Directory folder, std::int64_t not_after, int depth, const std::stop_token& stop) {
    std::size_t removed = 0;
    while (!stop.stop_requested()) {
        const auto name = folder.next_name();
        if (!name || !*name) break;
        const auto entry = folder.entry(**name);
        if (!entry) continue;
        if (entry->kind == DirectoryEntry::Kind::Directory && depth < kMaxDepth) {
            if (auto child = folder.open_dir(**name))
                removed += sweep(*std::move(child), not_after, depth + 1, stop);
        }
        const bool stale = entry->kind == DirectoryEntry::Kind::File && entry->modified_s <= not_after &&
                           InboundFile::is_partial(folder, **name);
        if (stale && ::unlinkat(folder.fd(), (*name)->c_str(), 0) == 0) ++removed;
    }
    return removed;
}

}  // namespace

std::size_t remove_stale_partials(const RootedDir& root, const std::stop_token& stop) {
    if (!root.writable()) return 0;
    auto folder = root.open_dir("");
    if (!folder) return 0;
    const auto now = static_cast<std::int64_t>(base::unix_time_ms() / 1000);
    return sweep(*std::move(folder), now - kSecondsUntilStale, 0, stop);
}

}  // namespace quillomar::host

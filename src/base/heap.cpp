#include "base/heap.h"

#include <malloc.h>

#include <atomic>
#include <climits>
#include <memory>
#include <vector>

#include "base/bands.h"

namespace quillomar::base {
namespace {

constexpr std::size_t kPage = 4096;
constexpr std::size_t kBlock = 1024 * 1024;
constexpr std::size_t kLeastBlocks = 16;  // that are worth a thread

std::atomic<bool> keeps = false;

}  // namespace

void share_memory_between_threads() { mallopt(M_ARENA_MAX, 1); }

void keep_released_memory() {
    share_memory_between_threads();  // other arenas can't hold large blocks
    keeps = mallopt(M_MMAP_MAX, 0) && mallopt(M_TRIM_THRESHOLD, INT_MAX);
}

void fetch_memory(std::size_t bytes) {
    if (!keeps) return;
    std::vector<std::unique_ptr<volatile std::uint8_t[]>> blocks(bytes / kBlock);
    for (auto& block : blocks) block = std::make_unique_for_overwrite<volatile std::uint8_t[]>(kBlock);
    in_bands(blocks.size(), kLeastBlocks, [&](std::size_t first, std::size_t last) {
        for (std::size_t i = first; i < last; ++i) {
            for (std::size_t byte = 0; byte < kBlock; byte += kPage) blocks[i][byte] = 0;
        }
    });
}

void give_back_memory() { malloc_trim(0); }

}  // namespace quillomar::base

#include "base/heap.h"

#include <malloc.h>
#include <sys/mman.h>

#include <atomic>
#include <climits>
#include <cstdlib>
#include <vector>

#include "base/parallel_for.h"

namespace quillomar::base {
namespace {

constexpr std::size_t kPage = 4096;
constexpr std::size_t kHugePage = 2 * 1024 * 1024;  // the system provides huge pages 20 times faster
/// The allocator stores one word per block, so these blocks fill whole pages without gaps.
constexpr std::size_t kBlock = kHugePage - sizeof(std::size_t);
constexpr std::size_t kMinBlocks = 8;  // minimum number of blocks per thread

std::atomic<bool> keeps_memory = false;

}  // namespace

void use_single_malloc_arena() { mallopt(M_ARENA_MAX, 1); }

void keep_released_memory() {
    use_single_malloc_arena();  // other arenas can't hold large blocks
    keeps_memory = mallopt(M_MMAP_MAX, 0) && mallopt(M_TRIM_THRESHOLD, INT_MAX);
}

void prefault_memory(std::size_t bytes) {
    if (!keeps_memory) return;
    std::vector<volatile std::uint8_t*> blocks(bytes / kHugePage);
    for (auto& block : blocks) {
        void* memory = ::memalign(kHugePage, kBlock);
        if (memory != nullptr) ::madvise(memory, kHugePage, MADV_HUGEPAGE);
        block = static_cast<volatile std::uint8_t*>(memory);
    }
    parallel_for(blocks.size(), kMinBlocks, [&](std::size_t first, std::size_t last) {
        for (std::size_t i = first; i < last; ++i) {
            for (std::size_t byte = 0; blocks[i] != nullptr && byte < kBlock; byte += kPage)
                blocks[i][byte] = 0;
        }
    });
    for (const auto block : blocks) std::free(const_cast<std::uint8_t*>(block));
}

void trim_heap() { malloc_trim(0); }

}  // namespace quillomar::base

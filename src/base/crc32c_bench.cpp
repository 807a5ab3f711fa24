#include "base/crc32c.h"

#include <benchmark/benchmark.h>

namespace quillomar::base {
namespace {

void checksum(benchmark::State& state, std::uint32_t (*crc)(ByteView, std::uint32_t)) {
    Bytes bytes(static_cast<std::size_t>(state.range(0)), 7);
    for (auto _ : state) benchmark::DoNotOptimize(crc(bytes, 0));
    state.SetBytesProcessed(state.iterations() * state.range(0));
}
// Sizes of a video chunk's header and of a file block.
BENCHMARK_CAPTURE(checksum, crc32c, crc32c)->Arg(51)->Arg(1200);
BENCHMARK_CAPTURE(checksum, crc32c_by_table, crc32c_by_table)->Arg(51)->Arg(1200);

}  // namespace
}  // namespace quillomar::base

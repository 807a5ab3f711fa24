#include "protocol/frame.h"

#include <benchmark/benchmark.h>

namespace quillomar::protocol {
namespace {

Frame full_frame() {
    Frame frame;
    frame.payload_type = PayloadType::VideoChunk;
    frame.payload.resize(Frame::kMaxLen - Frame::kHeaderLen);
    return frame;
}

void frame_encode(benchmark::State& state) {
    Frame frame = full_frame();
    Bytes datagram;
    for (auto _ : state) {
        benchmark::DoNotOptimize(frame.encode_into(datagram));
        benchmark::ClobberMemory();
    }
}
BENCHMARK(frame_encode);

void frame_decode(benchmark::State& state) {
    Bytes datagram = full_frame().encode().value();
    Frame frame;
    for (auto _ : state) {
        benchmark::DoNotOptimize(Frame::decode_into(frame, datagram));
        benchmark::ClobberMemory();
    }
}
BENCHMARK(frame_decode);

}  // namespace
}  // namespace quillomar::protocol

#include <benchmark/benchmark.h>

#include <cstring>

#include "protocol/video/video_reassembler.h"
#include "protocol/video/video_repair_history.h"

namespace quillomar::protocol {
namespace {

constexpr std::size_t kKeyframeLen = 236 * VideoChunkPacket::kMaxDataLen;  // about 300 kB

void keyframe_cut(benchmark::State& state) {
    Bytes encoded(kKeyframeLen, 7);
    Packer packer(VideoCodec::Vp9);
    Bytes payload(VideoChunkHeader::kLen + VideoChunkPacket::kMaxDataLen);
    for (auto _ : state) {
        ChunkedFrame frame = packer.packetize_frame(encoded, true, 0).value();
        for (std::size_t i = 0; i < frame.size(); ++i) {
            frame[i].encode_into(payload);
            benchmark::ClobberMemory();
        }
    }
    state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(kKeyframeLen));
}
BENCHMARK(keyframe_cut);

/// The argument selects the lost chunk of each pair: 0 none, 1 the first, 2 the second.
void keyframe_reassemble(benchmark::State& state) {
    Bytes encoded(kKeyframeLen, 7);
    Packer packer(VideoCodec::Vp9);
    Reassembler reassembler(8192, 5s);
    std::vector<Bytes> payloads;
    std::vector<std::uint16_t> flags;
    for (auto _ : state) {
        state.PauseTiming();
        ChunkedFrame frame = packer.packetize_frame(encoded, true, 0).value();
        payloads.resize(frame.size());
        flags.resize(frame.size());
        for (std::size_t i = 0; i < frame.size(); ++i) {
            VideoChunkPacket chunk = frame[i];
            payloads[i].resize(chunk.encoded_len());
            chunk.encode_into(payloads[i]);
            flags[i] = chunk.frame_flags;
        }
        state.ResumeTiming();
        std::size_t complete = 0;
        for (std::size_t i = 0; i < payloads.size(); ++i) {
            if (static_cast<std::int64_t>(i % 3 + 1) == state.range(0)) continue;
            auto chunk = VideoChunkPacket::decode(payloads[i], flags[i]);
            auto result = reassembler.feed(*chunk, Instant{});
            benchmark::DoNotOptimize(reassembler.missing_chunks(Instant{}));
            if (result && *result) ++complete;
        }
        if (complete != 1) state.SkipWithError("the frame wasn't completed exactly once");
    }
    state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(kKeyframeLen));
}
BENCHMARK(keyframe_reassemble)->Arg(0)->Arg(1)->Arg(2);

void keyframe_remember(benchmark::State& state) {
    Bytes encoded(kKeyframeLen, 7);
    Packer packer(VideoCodec::Vp9);
    VideoRepairHistory history;
    for (auto _ : state) history.insert(packer.packetize_frame(encoded, true, 0).value());
}
BENCHMARK(keyframe_remember);

/// Measures the cost of copying the bytes, for comparison.
void keyframe_copy(benchmark::State& state) {
    Bytes encoded(kKeyframeLen, 7), copy(kKeyframeLen);
    for (auto _ : state) {
        std::memcpy(copy.data(), encoded.data(), kKeyframeLen);
        benchmark::ClobberMemory();
    }
}
BENCHMARK(keyframe_copy);

}  // namespace
}  // namespace quillomar::protocol

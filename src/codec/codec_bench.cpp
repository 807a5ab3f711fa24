/*
 * Measures colour conversion, downsampling, encoding and decoding on synthetic desktop scenes with
 * a 1920 x 1080 target. The conversions and the scaler are registered by macros, while the codec
 * benchmarks are registered in a loop over direction, codec and activity. Encoder and decoder runs
 * first pass through warm-up frames, then pause the clock while they prepare input.
 */
#include <benchmark/benchmark.h>

#include "codec/colour.h"
#include "codec/picture_scaling.h"
#include "codec/testing/desktop_scene.h"
#include "codec/video_decoder.h"
#include "codec/video_encoder.h"

namespace quillomar::codec {
namespace {

using testing::Activity;
using testing::DesktopScene;

constexpr std::uint32_t kWidth = 1920;
constexpr std::uint32_t kHeight = 1080;

void screen_to_planes(benchmark::State& state) {
    const auto frame = DesktopScene(kWidth, kHeight, Activity::Still).next();
    Bytes planes(i420_size(kWidth, kHeight));
    for (auto _ : state)
        bgra_to_i420(frame.pixels->data(), kWidth, kHeight, {0, 0, kWidth, kHeight}, planes.data());
}
BENCHMARK(screen_to_planes)->Unit(benchmark::kMillisecond)->UseRealTime();

void planes_to_screen(benchmark::State& state) {
    const Bytes planes(i420_size(kWidth, kHeight), 100);
    // The same samples serve as U and V, since only the speed matters here and not the picture.
    const std::uint8_t* colours = planes.data() + std::size_t{kWidth} * kHeight;
    Bytes screen(std::size_t{4} * kWidth * kHeight);
    for (auto _ : state) {
        planes_to_bgra(
            {planes.data(), colours, colours, kWidth, kWidth / 2, kWidth / 2, kWidth, kHeight, false},
            screen.data());
    }
}
BENCHMARK(planes_to_screen)->Unit(benchmark::kMillisecond)->UseRealTime();

void downsample(benchmark::State& state) {
    const Size size{static_cast<std::uint32_t>(state.range(0)), static_cast<std::uint32_t>(state.range(1))};
    const auto frame = DesktopScene(size.width, size.height, Activity::Still).next();
    // A new scaler is made in each iteration, so its construction is part of the time.
    // DoNotOptimize keeps the unused result from being optimized away.
    for (auto _ : state) benchmark::DoNotOptimize(FrameScaler().downsample_bgra(frame, {kWidth, kHeight}));
}
// The pairs are source width and height. 3840 x 2160 is exactly twice the target, 2560 x 1440 is
// 4/3 of it, and 2998 x 1600 has different ratios across and down.
BENCHMARK(downsample)
    ->Args({2560, 1440})
    ->Args({2998, 1600})
    ->Args({3840, 2160})
    ->Unit(benchmark::kMillisecond)
    ->MeasureProcessCPUTime()
    ->UseRealTime();

std::unique_ptr<VideoEncoder> encoder(VideoCodec codec) {
    return create_encoder({.width = kWidth,
                           .height = kHeight,
                           .settings = encoder_settings_for(kWidth, kHeight, kInitialQualityRatio),
                           .codec = codec})
        .value();
}

/// Encodes one second of the scene before measuring, to leave out the keyframe and the sharpening after it.
constexpr int kWarmUpFrames = 30;

void encode(benchmark::State& state, VideoCodec codec, Activity activity) {
    DesktopScene scene(kWidth, kHeight, activity);
    // The function must be qualified, because the new variable already hides its name within its
    // own initializer. The parameter `codec` doesn't interfere: only namespaces and types are
    // considered before `::`.
    auto encoder = codec::encoder(codec);
    for (int i = 0; i < kWarmUpFrames; ++i) encoder->encode(scene.next()).value();
    std::size_t bytes = 0;
    for (auto _ : state) {
        // Drawing the scene is left out of the measurement, but both encode() and collect() are in
        // it.
        state.PauseTiming();
        const auto frame = scene.next();
        state.ResumeTiming();
        encoder->encode(frame).value();
        bytes += encoder->collect().value()->data.size();
    }
    // kAvgIterations divides the sum by the number of iterations, so the counter shows the mean
    // size of an encoded frame.
    state.counters["bytes"] =
        benchmark::Counter(static_cast<double>(bytes), benchmark::Counter::kAvgIterations);
}

void decode(benchmark::State& state, VideoCodec codec, Activity activity) {
    DesktopScene scene(kWidth, kHeight, activity);
    auto encoder = codec::encoder(codec);
    auto decoder = create_decoder(codec).value();
    // Encodes the next frame of the scene and returns a copy of its data. Its results must reach
    // the decoder in order and without gaps, because frames may build on earlier ones.
    auto next = [&] {
        encoder->encode(scene.next()).value();
        return encoder->collect().value()->data;
    };
    for (int i = 0; i < kWarmUpFrames; ++i) decoder->decode(next()).value();
    for (auto _ : state) {
        state.PauseTiming();
        const Bytes frame = next();
        state.ResumeTiming();
        benchmark::DoNotOptimize(decoder->decode(frame).value());
    }
}

// The value is unused: initializing it registers the benchmarks before main() starts. Two
// directions, four codecs and five activities make 40 of them.
const int registered = [] {
    constexpr std::pair<const char*, VideoCodec> codecs[] = {{"vp9", VideoCodec::Vp9},
                                                             {"vp8", VideoCodec::Vp8},
                                                             {"h264", VideoCodec::H264},
                                                             {"h265", VideoCodec::H265}};
    constexpr std::pair<const char*, Activity> activities[] = {{"still", Activity::Still},
                                                               {"typing", Activity::Typing},
                                                               {"scrolling", Activity::Scrolling},
                                                               {"scrolling-fast", Activity::FastScrolling},
                                                               {"video", Activity::Video}};
    for (auto [direction, run] : {std::pair("encode_", &encode), std::pair("decode_", &decode)}) {
        for (auto [codec_name, codec] : codecs) {
            for (auto [activity_name, activity] : activities) {
                const std::string name = std::string(direction) + codec_name + "/" + activity_name;
                // The fixed count makes each run cover the same number of scene frames, which
                // keeps the mean sizes comparable. Process CPU time includes the work of other
                // threads, and real time shows how long the caller waits.
                benchmark::RegisterBenchmark(name.c_str(), run, codec, activity)
                    ->Unit(benchmark::kMillisecond)
                    ->Iterations(150)
                    ->MeasureProcessCPUTime()
                    ->UseRealTime();
            }
        }
    }
    return 0;
}();

}  // namespace
}  // namespace quillomar::codec

#include "host/daemon/encoder_report.h"

#include <fmt/format.h>

#include <algorithm>
#include <limits>
#include <optional>

#include "base/clock.h"
#include "base/strings.h"
#include "host/video/encoder_available.h"

namespace quillomar::host {
namespace {

constexpr std::string_view kBench = "--bench";
constexpr std::string_view kDefaultBench = "2880x1800:240";
constexpr std::uint64_t kFirstFrameUs = 1'000'000, kFrameUs = 16'667;

struct Bench {
    std::uint32_t width;
    std::uint32_t height;
    std::uint32_t frames;
};

/// Parses "WxH" or "WxH:frames".
std::optional<Bench> parse_bench(std::string_view text) {
    constexpr std::uint64_t kDefaultFrames = 240;
    const std::size_t colon = std::min(text.find(':'), text.size());
    const std::string_view size = text.substr(0, colon);
    const std::size_t cross = size.find('x');
    if (cross == std::string_view::npos) return std::nullopt;
    const auto width = base::parse_u64(size.substr(0, cross)),
               height = base::parse_u64(size.substr(cross + 1));
    constexpr std::uint64_t kMax = std::numeric_limits<std::uint32_t>::max();
    if (!width || !height || *width > kMax || *height > kMax) return std::nullopt;
    const auto frames = colon < text.size() ? base::parse_u64(text.substr(colon + 1)) : std::nullopt;
    return Bench{
        static_cast<std::uint32_t>(*width) & ~1u, static_cast<std::uint32_t>(*height) & ~1u,
        static_cast<std::uint32_t>(std::clamp<std::uint64_t>(frames.value_or(kDefaultFrames), 10, 10'000))};
}

/// Creates a picture that is hard to encode. There are four different ones, which repeat.
std::shared_ptr<const Bytes> synthetic_picture(const Bench& bench, std::uint32_t number) {
    auto bgra = std::make_shared<Bytes>(std::size_t{4} * bench.width * bench.height);
    std::uint8_t* pixel = bgra->data();
    for (std::uint32_t y = 0; y < bench.height; ++y) {
        for (std::uint32_t x = 0; x < bench.width; ++x, pixel += 4) {
            pixel[0] = static_cast<std::uint8_t>(x + 16 * number);
            pixel[1] = static_cast<std::uint8_t>(y + 8 * number);
            pixel[2] = static_cast<std::uint8_t>((x ^ y) + number);
            pixel[3] = 255;
        }
    }
    return bgra;
}

/// Encodes the pictures and returns one line with the results.
std::expected<std::string, std::string> bench_codec(VideoCodec codec, const Bench& bench) {
    const auto settings = codec::encoder_settings_for(bench.width, bench.height, codec::kInitialQualityRatio);
    const auto encoder = codec::create_encoder({.width = bench.width,
                                                .height = bench.height,
                                                .settings = settings,
                                                .max_frame_rate = 60,
                                                .codec = codec});
    if (!encoder) return fail(base::debug(encoder.error()));
    std::shared_ptr<const Bytes> pictures[4];
    for (std::uint32_t i = 0; i < 4; ++i) pictures[i] = synthetic_picture(bench, i);

    std::uint64_t outputs = 0, keyframes = 0, bytes = 0;
    bool requested_keyframe_arrived = false;
    Duration submitting{}, collecting{};
    const std::uint32_t requested_at = bench.frames / 2;
    const Instant start = base::monotonic_now();
    for (std::uint32_t i = 0; i < bench.frames; ++i) {
        platform::CapturedFrame frame;
        frame.pixels = pictures[i % 4];
        frame.width = bench.width;
        frame.height = bench.height;
        frame.captured_at_us = kFirstFrameUs + kFrameUs * i;
        (*encoder)->request_frame();  // otherwise the encoder could skip frames to keep to the bitrate
        if (i == requested_at) (*encoder)->request_keyframe();
        const Instant before = base::monotonic_now();
        if (const auto submitted = (*encoder)->encode(frame); !submitted) {
            return fail(fmt::format("submit {}: {}", i, base::debug(submitted.error())));
        }
        const Instant submitted = base::monotonic_now();
        const auto output = (*encoder)->collect();
        if (!output) return fail(fmt::format("collect {}: {}", i, base::debug(output.error())));
        submitting += submitted - before;
        collecting += base::monotonic_now() - submitted;
        if (!*output || (*output)->data.empty()) continue;
        ++outputs;
        bytes += (*output)->data.size();
        keyframes += (*output)->keyframe;
        requested_keyframe_arrived |= (*output)->keyframe && i >= requested_at;
    }
    const auto seconds = [](Duration time) { return std::chrono::duration<double>(time).count(); };
    const Duration took = std::max<Duration>(base::monotonic_now() - start, 1ns);
    const std::uint64_t counted = std::max<std::uint64_t>(outputs, 1);
    return fmt::format(
        "{}x{} {} frames in {} ms ({:.1f} fps) out={} submit_avg={:.2f} ms collect_avg={:.2f} ms "
        "avg_bytes={} "
        "keyframes={} requested_keyframe_arrived={} | {}",
        bench.width, bench.height, bench.frames, took / 1ms, bench.frames / seconds(took), outputs,
        1000 * seconds(submitting) / bench.frames, 1000 * seconds(collecting) / static_cast<double>(counted),
        bytes / counted, keyframes, requested_keyframe_arrived, (*encoder)->describe());
}

std::optional<std::string_view> requested_bench(std::span<const std::string> arguments) {
    for (const std::string_view argument : arguments) {
        if (argument == kBench) return kDefaultBench;
        if (argument.starts_with(kBench) && argument[kBench.size()] == '=')
            return argument.substr(kBench.size() + 1);
    }
    return std::nullopt;
}

}  // namespace

int run_encoder_report(std::span<const std::string> arguments) {
    fmt::print("== quillomar-host encoder-report ==\n");
    const Instant start = base::monotonic_now();
    for (const std::string_view codec : {"H.265", "H.264"}) {
        fmt::print("{}: UNAVAILABLE (the Media Foundation encode probe is Windows-only) | not Windows\n",
                   codec);
    }
    fmt::print("-- probe took {} ms --\n", (base::monotonic_now() - start) / 1ms);
    for (const VideoCodec codec : {VideoCodec::H265, VideoCodec::H264, VideoCodec::Vp9}) {
        const auto available = check_encoder_available(codec);
        fmt::print("{}: can_encode={} reason={}\n", base::debug(codec), available.has_value(),
                   available ? "-" : available.error());
    }

    const auto requested = requested_bench(arguments);
    if (!requested) return 0;
    const auto bench = parse_bench(*requested);
    if (!bench) {
        fmt::print(stderr, "encoder-report: --bench=WxH[:frames]\n");
        return 2;
    }
    int status = 0;
    for (const VideoCodec codec : {VideoCodec::H265, VideoCodec::H264}) {
        const auto result = bench_codec(codec, *bench);
        if (!result) status = 1;
        fmt::print("bench {}: {}\n", base::debug(codec), result ? *result : "FAILED " + result.error());
    }
    return status;
}

}  // namespace quillomar::host

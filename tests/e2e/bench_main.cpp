#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <future>

#include "base/hex.h"
#include "base/stored_file.h"
#include "client/connect/connect.h"
#include "client/connect/host_version_floor.h"
#include "client/video/codec_choice.h"
#include "codec/video_encoder.h"
#include "codec_cpu_time.h"
#include "connect_benchmark.h"
#include "fetch.h"
#include "loopback_throughput.h"
#include "path_benchmark.h"
#include "platform/testing/sound_server.h"
#include "platform/testing/virtual_display.h"
#include "program.h"
#include "scene_player.h"
#include "sound_latency.h"
#include "viewer.h"

/// Measures a session at 1920x1080, and the codec alone with the same content. tools/bench explains the
/// arguments.
namespace quillomar::e2e {
namespace {

using testing::Activity;

constexpr std::uint32_t kWidth = 1920, kHeight = 1080;
constexpr Duration kWarmUp = 3s;  // until the video is sharp and the host has estimated the bandwidth
constexpr Duration kMeasured = 8s;
constexpr float kQualityOnGoodLinks = 1.5F;

struct Scene {
    const char* name;
    Activity activity;
    std::uint32_t frames_per_second = 30;
};
constexpr Scene kScenes[] = {{"still", Activity::Still},
                             {"typing", Activity::Typing},
                             {"scrolling", Activity::Scrolling},
                             {"scrolling-60", Activity::Scrolling, 60},
                             {"scrolling-fast", Activity::FastScrolling},
                             {"video", Activity::Video},
                             {"video-60", Activity::Video, 60}};
constexpr Scene kPages{"pages", Activity::Pages};  // used by "roads"

/// The measurements of "roads", in this order. Each one starts a new host.
constexpr struct {
    codec::Size display;
    PathBenchmark* print;
} kPathBenchmarks[] = {
    {{kWidth, kHeight}, print_path_benchmark},
    {{kWidth, kHeight}, print_dense_pages},
    {{1366, 768}, print_dense_pages},
    {{kWidth, kHeight}, print_folder_downloads},
};

double milliseconds(Duration duration) { return std::chrono::duration<double, std::milli>(duration).count(); }

/// Processor time that the codec library alone needs per video frame, in milliseconds. Frames are encoded at
/// the scene's frame rate, like in a session, because the processor's caches are cold after each pause.
struct BareCodec {
    double encoding = 0;
    double decoding = 0;
};

BareCodec measure_codec(VideoCodec codec, const Scene& played) {
    testing::DesktopScene scene(kWidth, kHeight, played.activity, played.frames_per_second);
    auto encoder =
        codec::create_encoder({.width = kWidth,
                               .height = kHeight,
                               .settings = codec::encoder_settings_for(kWidth, kHeight, kQualityOnGoodLinks),
                               .codec = codec})
            .value();
    auto decoder = codec::create_decoder(codec).value();
    CodecTime before;
    int pictures = 0;
    const Duration interval = Duration(1s) / played.frames_per_second;
    const Instant start = base::monotonic_now();
    for (Duration shown{}; shown < kWarmUp + kMeasured; shown += interval) {
        std::this_thread::sleep_until(start + shown);
        if (shown < kWarmUp) {
            before = codec_time();
            pictures = 0;
        }
        encoder->encode(scene.next()).value();
        const Bytes encoded = encoder->collect().value()->data;
        if (encoded.empty()) continue;
        (void)decoder->decode(encoded).value();
        ++pictures;
    }
    const CodecTime after = codec_time();
    return {milliseconds(after.encoding - before.encoding) / std::max(pictures, 1),
            milliseconds(after.decoding - before.decoding) / std::max(pictures, 1)};
}

/// Totals of the session so far.
struct Totals {
    Duration host{}, controller{};
    std::uint64_t pictures = 0;
};

struct Measurement {
    Spread change_to_frame;
    double frames_per_second;
    double host_ms, controller_ms;            ///< processor time per video frame
    double host_percent, controller_percent;  ///< percentage of one processor
};

Measurement measure_session(client::Session& session, pid_t host, const char* name) {
    const Program player({"/proc/self/exe", name});

    base::Guarded<std::vector<double>> delays;
    Viewer viewer(session, [&, last = std::optional<Instant>()](const client::VideoFrame& frame) mutable {
        const auto changed = time_shown_in(frame.picture);
        if (!changed || changed == last) return;
        last = changed;
        delays.change([&](auto& all) { all.push_back(milliseconds(base::monotonic_now() - *changed)); });
    });
    const auto totals = [&] {
        return Totals{processor_time(host), processor_time(::getpid()), viewer.seen().pictures};
    };
    std::this_thread::sleep_for(kWarmUp);
    delays.set({});
    const Totals before = totals();
    std::this_thread::sleep_for(kMeasured);
    const Totals after = totals();

    const auto pictures = static_cast<double>(after.pictures - before.pictures);
    const double host_ms = milliseconds(after.host - before.host);
    const double controller_ms = milliseconds(after.controller - before.controller);
    const double all_ms = milliseconds(kMeasured);
    return {spread_of(delays.get()),  pictures * 1e3 / all_ms, host_ms / pictures,
            controller_ms / pictures, 100 * host_ms / all_ms,  100 * controller_ms / all_ms};
}

/// Measures the time from moving the pointer on the controller until its new position arrives, while nothing
/// else moves.
Spread measure_pointer(client::Session& session) {
    const Program player({"/proc/self/exe", "still"});
    base::Guarded<std::optional<protocol::CursorPosition>> seen;
    const Viewer viewer(session,
                        [&](const client::VideoFrame& frame) { seen.set(frame.context.cursor_position); });
    std::this_thread::sleep_for(kWarmUp);
    std::vector<double> delays;
    for (std::uint32_t i = 1; i <= 50; ++i) {
        const protocol::CursorPosition place{10 * i, 5 * i};
        const Instant start = base::monotonic_now();
        (void)session.command_sender().send(client::session_command::Input{
            {.body = protocol::MousePayload{.x = place.x << 16, .y = place.y << 16}}});
        seen.wait_until(start + 2s, [&](const auto& position) { return position == place; });
        delays.push_back(milliseconds(base::monotonic_now() - start));
        std::this_thread::sleep_for(Duration(1ms) * (37 * i % 100));
    }
    return spread_of(delays);
}

std::unique_ptr<client::Session> connect(const std::string& host_id, const std::string& address,
                                         const crypto::Secret32& key,
                                         codec::Size window = {kWidth, kHeight}) {
    client::ConnectParams request;
    request.host_id = host_id;
    request.direct_address = base::SocketAddress::parse(address);
    request.device_signing_key = key;
    request.timeout = 5s;
    auto session = client::connect_blocking_with_controller_custody(request).value();
    session->start_data_plane(window.width, window.height, client::current_host_floor_policy()).value();
    return session;
}

/// Prints one row per scene.
void print_codec(client::Session& session, pid_t host, VideoCodec codec, const std::vector<Scene>& scenes) {
    constexpr const char* kRow = "{:14}{:>10}{:>8}{:>12}   {:>10}{:>10}{:>8}   {:>10}{:>10}{:>8}\n";
    const auto figure = [](double value) { return fmt::format("{:.1f}", value); };
    fmt::print(kRow, base::enumerator_name(codec), "change to", "", "frames", "host", "per", "encoder",
               "controller", "per", "decoder");
    fmt::print(kRow, "", "frame", "95 %", "per second", "processor", "frame", "alone", "processor", "frame",
               "alone");
    for (const Scene& scene : scenes) {
        const Measurement live = measure_session(session, host, scene.name);
        const BareCodec bare = measure_codec(codec, scene);
        const bool changes = scene.activity != Activity::Still;
        fmt::print(kRow, scene.name, changes ? figure(live.change_to_frame.median) : "-",
                   changes ? figure(live.change_to_frame.percentile_95) : "-", figure(live.frames_per_second),
                   figure(live.host_percent), figure(live.host_ms), changes ? figure(bare.encoding) : "-",
                   figure(live.controller_percent), figure(live.controller_ms),
                   changes ? figure(bare.decoding) : "-");
        std::fflush(stdout);
    }
    fmt::print("\n");
}

/// Measures the scenes whose name contains `only`. Names start with the codec's name.
void print_scenes(client::Session& session, pid_t host, std::string_view only) {
    fmt::print("Processor time in percent of one processor, all others in milliseconds.\n\n");
    for (const VideoCodec codec : {VideoCodec::Vp9, VideoCodec::H264, VideoCodec::H265}) {
        std::vector<Scene> scenes;
        std::ranges::copy_if(kScenes, std::back_inserter(scenes), [&](const Scene& scene) {
            const std::string name = fmt::format("{} {}", base::enumerator_name(codec), scene.name);
            return name.find(only) != std::string::npos;
        });
        if (scenes.empty()) continue;
        client::set_codec_preference(codec);
        session.command_sender()
            .send(client::session_command::VideoOptions{client::default_video_options()})
            .value();
        print_codec(session, host, codec, scenes);
    }
}

/// Measures the time from starting a controller program until its first video frame.
Spread measure_first_frame(const std::string& host_id, const std::string& address,
                           const crypto::Secret32& key) {
    constexpr int kControllers = 20;
    const Program player({"/proc/self/exe", "still"});
    std::this_thread::sleep_for(1s);
    std::vector<double> delays;
    for (int i = 0; i < kControllers; ++i) {
        const Instant start = base::monotonic_now();
        Program controller({CONTROLLER_PROGRAM, host_id, address, "--key=" + base::to_hex(key.view())});
        for (auto line = controller.next_line(); line && line != "ok";) line = controller.next_line();
        delays.push_back(milliseconds(base::monotonic_now() - start));
        controller.finish();
    }
    return spread_of(delays);
}

/// Measures how fast a large file is downloaded, compared to what the network alone can do, and how it
/// affects typing.
void measure_file(client::Session& session, pid_t host, const std::filesystem::path& shared) {
    constexpr std::uint64_t kBytes = std::uint64_t{1} << 30;
    base::store_file(shared / "large", Bytes(kBytes)).value();

    const LoopbackThroughput path = measure_loopback_throughput();
    const Instant start = base::monotonic_now();
    const auto alone = fetch(session, "large", shared / "alone");
    const double seconds = milliseconds(base::monotonic_now() - start) / 1e3;
    auto beside = std::async(std::launch::async, [&] { return fetch(session, "large", shared / "beside"); });
    const Measurement typing = measure_session(session, host, "typing");
    if (!alone || !beside.get()) return fmt::print("The file transfer failed.\n");
    fmt::print(
        "File transfer: {:.0f} MB/s. Loopback limit: {:.0f} MB/s encrypted, {:.0f} MB/s unencrypted.\n"
        "Typing delay during the transfer: {:.1f} ms, 95 %: {:.1f} ms.\n\n",
        static_cast<double>(kBytes) / 1e6 / seconds, path.encrypted, path.plain,
        typing.change_to_frame.median, typing.change_to_frame.percentile_95);
}

void run_path_benchmarks(const std::filesystem::path& shared, const crypto::Secret32& key,
                         std::string_view only) {
    for (const auto& [size, print] : kPathBenchmarks) {
        const testing::VirtualDisplay display(fmt::format("{}x{}x24", size.width, size.height));
        Program host({HOST_PROGRAM, "run", "127.0.0.1:0", "--real"});
        const std::string line = host.line_with("listening=").value();
        const std::string host_id = value_after("host_id=", line);
        print({value_after("listening=", line), size, shared,
               [&](const std::string& address) { return connect(host_id, address, key, size); }},
              only);
        std::fputs(host.transcript().c_str(), stderr);
    }
}

void run(std::span<char*> arguments) {
    const testing::VirtualDisplay display("1920x1080x24");
    crypto::Secret32 key;
    crypto::fill_random(key.mutable_view());
    testing::ScopedEnvironment environment;
    environment.set("QUILLOMAR_HOST_TRUST_BINDING_MODE", "observe");
    environment.set("QUILLOMAR_TRUSTED_CONTROLLER_PUBKEYS_HEX",
                    base::to_hex(crypto::default_suite().ed25519_public_from_secret(key)));
    const std::filesystem::path shared = std::filesystem::current_path() / "build/bench/shared";
    std::filesystem::create_directories(shared);
    environment.set("QUILLOMAR_FILE_CONTROLLERS", std::getenv("QUILLOMAR_TRUSTED_CONTROLLER_PUBKEYS_HEX"));
    environment.set("QUILLOMAR_FILE_ROOT", "shared=" + shared.string());
    const testing::SoundServer hosts_speakers;
    const std::string_view part = arguments.empty() ? "" : arguments[0];
    if (part == "clicks") {
        const Program player({"/proc/self/exe", "still"});
        std::vector<std::filesystem::path> builds(arguments.begin() + 1, arguments.end());
        builds.push_back(std::filesystem::path(CONTROLLER_PROGRAM).parent_path());
        return print_connect_times(builds);
    }
    const std::string_view only = arguments.size() > 1 ? arguments[1] : "";
    if (part == "roads") return run_path_benchmarks(shared, key, only);
    Program host({HOST_PROGRAM, "run", "127.0.0.1:0", "--real"});
    const std::string line = host.line_with("listening=").value();
    const std::string host_id = value_after("host_id=", line), address = value_after("listening=", line);
    if (part == "scenes") return print_scenes(*connect(host_id, address, key), host.id(), only);
    const Spread first = measure_first_frame(host_id, address, key);
    fmt::print("Time from starting a controller to its first video frame: {:.1f} ms, 95 %: {:.1f} ms.\n\n",
               first.median, first.percentile_95);
    if (part == "first") return;
    std::optional<testing::TestWindow> window(std::in_place, kWidth, kHeight);
    std::optional<Flash> flash(*window);
    AudioRecorder at_host;
    const testing::SoundServer own_speakers;
    AudioRecorder at_controller;
    const auto session = connect(host_id, address, key);

    const Spread lag = spread_of(sound_lags(*session, *flash, at_host, at_controller));
    fmt::print("Audio lags behind the video by {:.1f} ms, 95 %: {:.1f} ms.\n\n", lag.median,
               lag.percentile_95);
    flash.reset();
    window.reset();

    const Spread pointer = measure_pointer(*session);
    fmt::print("Pointer delay: {:.1f} ms, 95 %: {:.1f} ms.\n\n", pointer.median, pointer.percentile_95);
    measure_file(*session, host.id(), shared);
    std::filesystem::remove_all(shared);
    print_scenes(*session, host.id(), "");
}

}  // namespace
}  // namespace quillomar::e2e

int main(int count, char** values) {
    using namespace quillomar::e2e;
    const std::string_view first = count > 1 ? values[1] : "";
    const auto play = [&](const Scene& scene) {
        if (first == scene.name) play_scene(kWidth, kHeight, scene.activity, scene.frames_per_second);
    };
    for (const Scene& scene : kScenes) play(scene);
    play(kPages);
    run(std::span(values, count).subspan(1));
}

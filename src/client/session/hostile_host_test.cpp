#include <future>

#include "base/testing/temporary_folder.h"
#include "client/testing/live_host.h"
#include "codec/testing/desktop_scene.h"
#include "codec/video_encoder.h"
#include "protocol/testing/hostile_messages.h"

namespace quillomar::client {
namespace {

using namespace protocol;
using testing::HostileMessages;

/// Returns one second of video.
std::vector<codec::EncodedFrame> record_video(VideoCodec codec) {
    constexpr std::uint32_t kWidth = 320, kHeight = 240;
    auto encoder = codec::create_encoder({.width = kWidth,
                                          .height = kHeight,
                                          .settings = codec::encoder_settings_for(kWidth, kHeight, 1),
                                          .codec = codec})
                       .value();
    testing::DesktopScene scene(kWidth, kHeight, testing::Activity::Video);
    std::vector<codec::EncodedFrame> frames;
    for (int i = 0; i < 30; ++i) {
        if (i % 8 == 0) encoder->request_keyframe();
        EXPECT_TRUE(encoder->encode(scene.next()));
        auto frame = encoder->collect().value().value();
        if (!frame.data.empty()) frames.push_back(std::move(frame));
    }
    return frames;
}

/// Sends a video frame that may be damaged, incomplete, or marked with the wrong codec.
void send_video(testing::LiveHost& host, HostileMessages& messages, Packer& packer,
                codec::EncodedFrame frame) {
    if (messages.one_in(3)) messages.corrupt(frame.data);
    if (messages.one_in(20)) frame.keyframe = !frame.keyframe;
    const auto chunks = packer.packetize_frame(frame.data, frame.keyframe, messages.number());
    if (!chunks) return;
    for (std::size_t i = 0; i < chunks->size(); ++i) {
        if (!messages.one_in(30)) host.send_chunk((*chunks)[i], messages.number());
    }
}

struct Pull : QueuedPull {
    std::atomic<bool> ended = true;

    void on_progress(std::uint64_t, std::uint64_t) override {}
    bool is_cancelled() override { return false; }
    void on_end(std::expected<PulledFile, transport::ConnectError>) override { ended = true; }
};

TEST(HostileHost, CantHarmTheController) {
    const std::vector films = {record_video(VideoCodec::Vp9), record_video(VideoCodec::Vp8)};
    testing::LiveHost host;
    HostileMessages messages;
    auto session = Session::start(host.connection()).value();
    auto started = std::async(std::launch::async, [&] { return session->start_data_plane(1920, 1080, {}); });
    host.send(PayloadType::ControlPing, host.receive(PayloadType::ControlPing).value().payload);
    AckBody ack;
    ack.hint_id = HintBody::decode(host.receive(PayloadType::DisplayCapabilityHint).value().payload)->hint_id;
    ack.width = ack.height = 300;
    host.send(PayloadType::DisplayCapabilityAck, ack.encode());
    ASSERT_TRUE(started.get());

    const testing::TemporaryFolder folder;
    const auto pull = std::make_shared<Pull>();
    int pulls = 0;
    Packer vp9(VideoCodec::Vp9), vp8(VideoCodec::Vp8, 1000);
    for (int round = 0; round < 300; ++round) {
        for (int i = 0; i < 20; ++i) host.send(messages.next());
        const bool old = round / 30 % 2 == 1;
        const auto& frames = films[old != messages.one_in(20)];
        send_video(host, messages, old ? vp8 : vp9, frames[static_cast<std::size_t>(round) % frames.size()]);
        (void)session->receive_video_frame_bounded(1ms);
        (void)session->video_runtime_stats();
        (void)session->take_display_size_changed();
        (void)session->take_supported_resolutions();
        (void)session->take_clipboard_text();
        (void)session->command_sender().send(session_command::Clipboard{std::string(5000, 'x')});
        if (!pull->ended.exchange(false)) continue;
        session->pull_file({.root = "shared",
                            .path = "x",
                            .folder = folder.path(),
                            .name = "x",
                            .transfer_id = HostileMessages::kTransferId},
                           pull);
        ++pulls;
    }
    EXPECT_EQ(session->link_status().lost, std::nullopt);
    EXPECT_GT(pulls, 1);

    // Valid messages must still be handled.
    while (host.receive(1ms)) {
    }
    const Bytes ping(8, 42);
    host.send(PayloadType::ControlPing, ping);
    (void)session->command_sender().send(session_command::Close{});
    EXPECT_TRUE(host.receive(PayloadType::ControlClose));
}

}  // namespace
}  // namespace quillomar::client

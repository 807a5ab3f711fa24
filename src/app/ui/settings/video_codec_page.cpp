#include "app/ui/settings/video_codec_page.h"

#include <utility>

#include "app/ui/controls/containers.h"
#include "app/ui/controls/layout.h"
#include "app/ui/settings/settings_row.h"

namespace quillomar::app {
namespace {

constexpr Text kVideoCodec{u"Video Codec", u"视频编码", u"視訊編解碼器"};
constexpr Text kChecking{u"Checking hardware decode…", u"正在检测硬件解码…", u"正在偵測硬體解碼…"};
constexpr Text kAutomaticUses{u"Automatic will use %1 on this device, if the remote computer can send it",
                              u"如果远程电脑支持，自动模式在本机将使用 %1",
                              u"若遠端電腦支援，自動模式在本機將使用 %1"};
constexpr Text kNoHardware{u"No hardware decoder here — Auto uses VP9",
                           u"本机没有硬件解码器，自动模式使用 VP9", u"本機沒有硬體解碼器，自動模式使用 VP9"};

constexpr Text kAutomatic{u"Automatic (recommended)", u"自动（推荐）", u"自動（建議）"};
constexpr Text kH265{u"H.265 / HEVC (hardware, newer hosts)", u"H.265 / HEVC（硬件解码，需较新的主机）",
                     u"H.265 / HEVC（硬體解碼，需較新的主機）"};
constexpr Text kH264{u"H.264 (hardware)", u"H.264（硬件解码）", u"H.264（硬體解碼）"};
constexpr Text kVp9{u"VP9 (software, works everywhere)", u"VP9（软件解码，处处可用）",
                    u"VP9（軟體解碼，到處可用）"};
constexpr Text kVp8{u"VP8 (software, most compatible)", u"VP8（软件解码，兼容性最好）",
                    u"VP8（軟體解碼，相容性最佳）"};

const Text& label_of(std::optional<VideoCodec> codec) {
    if (!codec) return kAutomatic;
    switch (*codec) {
        case VideoCodec::H265: return kH265;
        case VideoCodec::H264: return kH264;
        case VideoCodec::Vp9: return kVp9;
        case VideoCodec::Vp8: return kVp8;
        case VideoCodec::Av1: break;  // never offered
    }
    std::unreachable();
}

LocalizedText subtitle_for(const std::optional<HardwareDecodeResult>& hardware) {
    if (!hardware) return kChecking;
    if (hardware->h265_supported) return {kAutomaticUses, {"H.265"}};
    if (hardware->h264_supported) return {kAutomaticUses, {"H.264"}};
    return kNoHardware;
}

}  // namespace

VideoCodecPage::VideoCodecPage(App& app)
    : app_(app),
      subtitle_(new Label("video-codec-subtitle", {}, kSmall, &AppPalette::label_secondary)),
      codec_(new PopoverMenuButton("video-codec", kVideoCodec)) {
    setLayout(column({new Card(
        column({settings_heading("film", new Label(kVideoCodec, kStrong), subtitle_), 12, codec_}), 16)}));
    connect(codec_, &PopoverMenuButton::chosen, this, [this](const QVariant& choice) {
        app_.codec_preference.select_codec_choice(choice.value<std::optional<VideoCodec>>());
    });
    connect(&app.codec_preference, &CodecPreferenceStore::changed, this, &VideoCodecPage::refresh);
    app.hardware_decode.probe_hardware_decode_once();
    refresh();
}

void VideoCodecPage::refresh() {
    subtitle_->set_text(subtitle_for(app_.hardware_decode.result()));
    std::vector<PopoverMenuOption> options;
    for (const auto codec : app_.codec_preference.offered()) options.emplace_back(codec, label_of(codec));
    codec_->set_options(std::move(options));
    codec_->set_current(app_.codec_preference.choice());
}

}  // namespace quillomar::app

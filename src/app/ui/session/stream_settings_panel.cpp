#include "app/ui/session/stream_settings_panel.h"

#include "app/ui/controls/horizontal_scroll_area.h"
#include "app/ui/controls/label.h"
#include "app/ui/controls/layout.h"
#include "app/ui/controls/segmented_control.h"
#include "app/ui/controls/tooltip.h"
#include "app/ui/session/bitrate_slider.h"
#include "app/ui/session/resolution_picker.h"
#include "app/ui/session/toolbar_button.h"

namespace quillomar::app {
namespace {

using bridge::QualityPresetDto;

constexpr Text kResolution{u"Resolution", u"分辨率", u"解析度"};
constexpr Text kStream{u"Stream", u"传输", u"傳輸"};
constexpr Text kAuto{u"Auto (recommended)", u"自动（推荐）", u"自動（建議）"};
constexpr Text kNative{u"Native", u"原始", u"原始"};
constexpr Text kStreamTip{
    u"Auto sends only as many pixels as this window shows (at least 1280, at most the remote display's native size), saving bandwidth, decoding and heat. Native always sends the remote display's full resolution. Independent of Resolution, which switches the remote display's mode.",
    u"自动模式只传输此窗口能显示的像素（至少 1280，最多为远程显示器的原始尺寸），可节省带宽、降低解码负担和发热。原始模式始终传输远程显示器的完整分辨率。此设置与「分辨率」无关，后者会切换远程显示器的模式。",
    u"自動模式只傳輸此視窗能顯示的像素（至少 1280，最多為遠端顯示器的原始尺寸），可節省頻寬、降低解碼負擔與發熱。原始模式一律傳輸遠端顯示器的完整解析度。此設定與「解析度」無關，後者會切換遠端顯示器的模式。"};
constexpr Text kQuality{u"Quality", u"画质", u"畫質"};
constexpr Text kSharp{u"Sharp", u"清晰", u"清晰"};
constexpr Text kBalanced{u"Balanced", u"均衡", u"平衡"};
constexpr Text kSmooth{u"Smooth", u"流畅", u"流暢"};
constexpr Text kCustom{u"Custom", u"自定义", u"自訂"};
constexpr Text kBitrate{u"Bitrate", u"码率", u"位元率"};
constexpr Text kCodec{u"Codec", u"编解码器", u"編解碼器"};
constexpr Text kAutomatic{u"Automatic (recommended)", u"自动（推荐）", u"自動（建議）"};
constexpr Text kView{u"View", u"显示", u"顯示"};
constexpr Text kFit{u"Fit window", u"适应窗口", u"符合視窗"};
constexpr Text kStretchView{u"Stretch", u"拉伸", u"延展"};
constexpr Text kActualSize{u"Actual size", u"实际大小", u"實際大小"};
constexpr Text kHide{u"Hide", u"收起", u"收合"};

QHBoxLayout* setting(const Text& label, QWidget* control) {
    constexpr int kLabelWidth = 72;
    auto* const text = new Label(label, kSmall, kMediaForeground);
    text->setFixedWidth(kLabelWidth);
    return row({text, stretched(new HorizontalScrollArea(control))});
}

SegmentedControl* segments(const char* name, const Text& label, std::vector<PopoverMenuOption> options = {}) {
    return new SegmentedControl(name, label, std::move(options), SegmentedControl::Background::Media);
}

}  // namespace

StreamSettingsPanel::StreamSettingsPanel(App& app, RemoteSession& session)
    : app_(app),
      session_(session),
      resolution_(new ResolutionPicker(session)),
      transmit_(segments("transmit-mode", kStream,
                         {{TransmitResolutionMode::Auto, kAuto}, {TransmitResolutionMode::Native, kNative}})),
      quality_(segments("stream-quality", kQuality,
                        {{QualityPresetDto::Best, kSharp},
                         {QualityPresetDto::Balanced, kBalanced},
                         {QualityPresetDto::Low, kSmooth},
                         {QualityPresetDto::Custom, kCustom}})),
      codec_(segments("stream-codec", kCodec)),
      view_(segments("stream-view", kView,
                     {{RemoteViewMode::Fit, kFit},
                      {RemoteViewMode::Stretch, kStretchView},
                      {RemoteViewMode::Original, kActualSize}})),
      bitrate_(new BitrateSlider("stream-bitrate", kBitrate)),
      bitrate_row_(make_widget(setting(kBitrate, bitrate_))) {
    set_tooltip(transmit_, kStreamTip);
    auto* const hide = new ToolbarButton("stream-hide", "chevron-up", kHide);
    setLayout(column(
        {setting(kResolution, resolution_), 2, setting(kStream, transmit_), 2, setting(kQuality, quality_), 2,
         bitrate_row_, 2, setting(kCodec, codec_), 2, row({stretched(setting(kView, view_)), 8, hide})},
        {4, 10, 0, 10}));

    connect(hide, &ToolbarButton::clicked, this, &StreamSettingsPanel::hide_pressed);
    connect(transmit_, &SegmentedControl::chosen, this, [this](const QVariant& mode) {
        app_.transmit_resolution.set_transmit_resolution_mode(mode.value<TransmitResolutionMode>());
    });
    connect(quality_, &SegmentedControl::chosen, this, [this](const QVariant& preset) {
        session_.video_options.set_quality_preset(preset.value<QualityPresetDto>());
    });
    connect(bitrate_, &BitrateSlider::factor_changed, &session.video_options,
            &SessionVideoOptions::set_bitrate_factor);
    connect(bitrate_, &BitrateSlider::factor_committed, this,
            [this] { session_.video_options.apply_video_options(); });
    connect(codec_, &SegmentedControl::chosen, this, [this](const QVariant& choice) {
        app_.codec_preference.select_codec_choice(choice.value<std::optional<VideoCodec>>());
    });
    connect(view_, &SegmentedControl::chosen, this,
            [this](const QVariant& mode) { session_.set_view_mode(mode.value<RemoteViewMode>()); });

    connect(&app.transmit_resolution, &TransmitResolutionStore::changed, this, &StreamSettingsPanel::refresh);
    connect(&app.codec_preference, &CodecPreferenceStore::changed, this, &StreamSettingsPanel::refresh);
    connect(&session.video_options, &SessionVideoOptions::changed, this, &StreamSettingsPanel::refresh);
    connect(&session, &RemoteSession::changed, this, &StreamSettingsPanel::refresh);
    refresh();
}

void StreamSettingsPanel::set_compact(bool compact) {
    resolution_->set_compact(compact);
    bitrate_->setFixedWidth(compact ? 160 : 200);
}

void StreamSettingsPanel::offer_codecs(std::vector<std::optional<VideoCodec>> codecs) {
    if (codecs == codecs_) return;
    codecs_ = std::move(codecs);
    std::vector<PopoverMenuOption> options;
    options.reserve(codecs_.size());
    for (const auto codec : codecs_)
        options.emplace_back(codec,
                             codec ? LocalizedText(QString::fromUtf8(codec_name(*codec))) : kAutomatic);
    codec_->set_options(std::move(options));
}

void StreamSettingsPanel::refresh() {
    const SessionVideoOptions& options = session_.video_options;
    transmit_->set_current(app_.transmit_resolution.mode());
    quality_->set_current(options.quality_preset());
    bitrate_row_->setVisible(options.quality_preset() == QualityPresetDto::Custom);
    bitrate_->set_factor(options.bitrate_factor());
    offer_codecs(app_.codec_preference.offered());
    codec_->set_current(app_.codec_preference.choice());
    view_->set_current(session_.view_mode());
}

}  // namespace quillomar::app

#include "app/core/session/diagnostics_report.h"

#include "app/core/session/resolution_offers.h"

namespace quillomar::app {
namespace {

constexpr Text kDisplay{u"display", u"显示器", u"顯示器"};
constexpr Text kWindow{u"window px", u"窗口像素", u"視窗像素"};
constexpr Text kRequested{u"requested", u"请求尺寸", u"要求尺寸"};
constexpr Text kAuto{u"Auto", u"自动", u"自動"};
constexpr Text kNative{u"Native", u"原始", u"原始"};
constexpr Text kStream{u"stream", u"码流", u"串流"};
constexpr Text kCodec{u"codec", u"编解码器", u"編解碼器"};
constexpr Text kBandwidth{u"rx bandwidth", u"接收带宽", u"接收頻寬"};
constexpr Text kReceivedFps{u"received fps", u"接收帧率", u"接收幀率"};
constexpr Text kDecodeFps{u"decode fps", u"解码帧率", u"解碼幀率"};
constexpr Text kDisplayFps{u"to-display fps", u"上屏帧率", u"顯示幀率"};
constexpr Text kSupersededRate{u"superseded/s", u"被取代/秒", u"被取代/秒"};
constexpr Text kKeyWaitRate{u"key-wait drop/s", u"等关键帧丢弃/秒", u"等關鍵幀捨棄/秒"};
constexpr Text kQueueFullRate{u"queue-full drop/s", u"队列满丢弃/秒", u"佇列滿捨棄/秒"};
constexpr Text kLoss{u"packet loss est", u"估算丢包率", u"估計封包遺失率"};
constexpr Text kNack{u"NACK"};
constexpr Text kDecode{u"decode", u"解码耗时", u"解碼耗時"};
constexpr Text kDecodeTimes{u"%1 us / %2 avg", u"%1 us / 平均 %2", u"%1 us / 平均 %2"};
constexpr Text kDecoder{u"decoder", u"解码器", u"解碼器"};
constexpr Text kReadback{u"readback", u"回读", u"回讀"};
constexpr Text kConvert{u"convert", u"转换", u"轉換"};
constexpr Text kWorkerPipe{u"worker pipe", u"工作管道", u"工作管線"};
constexpr Text kQueue{u"queue", u"队列", u"佇列"};
constexpr Text kDropped{u"dropped", u"已丢弃", u"已捨棄"};
constexpr Text kIncomplete{u"%1 incomplete", u"%1 不完整", u"%1 不完整"};
constexpr Text kSuperseded{u"superseded", u"被取代", u"被取代"};
constexpr Text kDecoded{u"%1 decoded", u"%1 已解码", u"%1 已解碼"};
constexpr Text kRefGaps{u"ref gaps", u"参考帧缺口", u"參考幀缺口"};
constexpr Text kGaps{u"held %1 · gave up %2 · late %3", u"保持 %1 · 放弃 %2 · 迟到 %3",
                     u"保持 %1 · 放棄 %2 · 遲到 %3"};
constexpr Text kIssues{u"decoder issues", u"解码器问题", u"解碼器問題"};
constexpr Text kLastHeard{u"last heard", u"最近收到", u"最近收到"};
constexpr Text kAgo{u"%1 s ago", u"%1 秒前", u"%1 秒前"};
constexpr Text kAudio{u"audio", u"音频", u"音訊"};
constexpr Text kAudioPackets{u"audio pkts", u"音频数据包", u"音訊封包"};
constexpr Text kAudioOut{u"audio out", u"音频输出", u"音訊輸出"};
constexpr Text kPath{u"display path", u"显示路径", u"顯示路徑"};
constexpr Text kPresent{u"present", u"呈现", u"呈現"};
constexpr Text kTexture{u"texture (zero-copy)", u"纹理（零拷贝）", u"紋理（零複製）"};
constexpr Text kSharedBuffer{u"shared buffer", u"共享缓冲区", u"共用緩衝區"};
constexpr Text kDevice{u"device %1", u"设备 %1", u"裝置 %1"};

struct AudioState {
    std::string_view name;
    Text text;
};
constexpr AudioState kAudioStates[] = {
    {"playing", {u"playing", u"正在播放", u"正在播放"}},
    {"interrupted", {u"interrupted", u"已中断", u"已中斷"}},
    {"disabled", {u"disabled", u"已停用", u"已停用"}},
    {"not_started", {u"not started", u"未开始", u"尚未開始"}},
    {"paused", {u"paused (app in background)", u"已暂停（应用在后台）", u"已暫停（應用程式在背景）"}},
    {"closed", {u"closed", u"已关闭", u"已關閉"}},
};

QString number(double value, int decimals) { return QString::number(value, 'f', decimals); }
QString milliseconds(std::int64_t us) { return number(static_cast<double>(us) / 1000, 1) + " ms"; }
QString size_text(QSize size) { return format_resolution(size.width(), size.height()); }

class Rows {
 public:
    explicit Rows(DiagnosticsReport& report) : report_(report) {}
    void operator()(const Text& label, QString value) { report_.rows.push_back({label, std::move(value)}); }
    void operator()(const Text& label, const Text& value, QStringList values) {
        (*this)(label, LocalizedText(value, std::move(values)).to_string());
    }

 private:
    DiagnosticsReport& report_;
};

void add_picture_rows(const DiagnosticsSources& from, Rows& row) {
    const auto& stats = from.stats;
    if (const auto& mode = from.display_mode) {
        const QString variant = mode->variant ? " " + variant_name(*mode->variant) : QString();
        row(kDisplay, format_resolution(mode->width, mode->height) + variant);
    }
    row(kWindow, from.view_pixels ? size_text(*from.view_pixels) : QStringLiteral("—"));
    const Text& mode = from.transmit_mode == TransmitResolutionMode::Auto ? kAuto : kNative;
    row(kRequested, LocalizedText(mode).to_string() + " · " + QString::number(from.requested_dimension));
    row(kStream, size_text({stats.width, stats.height}));
    row(kCodec, QString::fromStdString(stats.codec));
    row(kBandwidth, stats.rx_kbps >= 1000 ? number(stats.rx_kbps / 1000, 1) + " Mbps"
                                          : number(stats.rx_kbps, 0) + " kbps");
    if (const auto& rates = from.rates) {
        row(kReceivedFps, number(rates->received_fps, 1));
        row(kDecodeFps, number(rates->decode_fps, 1));
        row(kDisplayFps, number(rates->to_display_fps, 1));
        row(kSupersededRate, number(rates->superseded_per_second, 1));
        row(kKeyWaitRate, number(rates->key_wait_drops_per_second, 1));
        row(kQueueFullRate, number(rates->queue_full_drops_per_second, 1));
    } else {
        row(kDecodeFps, number(stats.fps, 1));
    }
}

void add_decoding_rows(const bridge::VideoReceiveStats& stats, Rows& row) {
    const auto text = [](std::int64_t value) { return QString::number(value); };
    row(kLoss, number(stats.loss_percent, 2) + "%");
    row(kNack, QString("%1/%2").arg(stats.repair_messages).arg(stats.repair_chunks));
    row(kDecode, kDecodeTimes, {text(stats.decode_us), text(stats.decode_avg_us)});
    if (stats.timing_available) {
        const std::int64_t others = stats.readback_us + stats.convert_us + stats.worker_pipe_us;
        row(kDecoder, milliseconds(std::max(std::int64_t{0}, stats.decoder_total_us - others)));
        row(kReadback, milliseconds(stats.readback_us));
        row(kConvert, milliseconds(stats.convert_us) + " ×" + text(stats.convert_count));
        if (stats.worker_pipe_us > 0) row(kWorkerPipe, milliseconds(stats.worker_pipe_us));
    }
    row(kQueue, QString("%1 / %2").arg(stats.queue_len).arg(stats.queue_cap));
    row(kDropped, kIncomplete, {text(stats.frames_incomplete)});
    row(kSuperseded, kDecoded, {text(stats.frames_superseded)});
    if (stats.gaps_held > 0 || stats.gaps_gave_up > 0 || stats.frames_late > 0)
        row(kRefGaps, kGaps, {text(stats.gaps_held), text(stats.gaps_gave_up), text(stats.frames_late)});
    if (stats.decoder_issues > 0) row(kIssues, text(stats.decoder_issues));
    if (stats.last_heard_ms)
        row(kLastHeard, kAgo, {number(static_cast<double>(*stats.last_heard_ms) / 1000, 1)});
}

void add_audio_rows(const bridge::AudioReceiveStats& audio, Rows& row) {
    const auto known = std::ranges::find(kAudioStates, audio.state, &AudioState::name);
    QString state = known == std::end(kAudioStates) ? QString::fromStdString(audio.state)
                                                    : LocalizedText(known->text).to_string();
    if (audio.sample_rate >= 1) state += QString(" · %1Hz×%2").arg(audio.sample_rate).arg(audio.channels);
    row(kAudio, state);

    const auto unless_zero = [](const char* name, std::int64_t count) {
        return count > 0 ? QString(" %1 %2").arg(name).arg(count) : QString();
    };
    row(kAudioPackets, QString("rx %1 › gate %2 › dec %3")
                               .arg(audio.packets_received)
                               .arg(audio.packets_gated)
                               .arg(audio.packets_decoded) +
                           unless_zero("err", audio.decode_errors) +
                           unless_zero("drop", audio.packets_dropped));
    const double seconds = audio.sample_rate < 1 ? 0
                                                 : static_cast<double>(audio.frames_played) /
                                                       static_cast<double>(audio.sample_rate);
    row(kAudioOut,
        QString("%1s · ur %2 · cb %3").arg(number(seconds, 1)).arg(audio.underruns).arg(audio.callbacks) +
            unless_zero("· re", audio.reopens) + unless_zero("· se", audio.stream_errors) +
            unless_zero("· of", audio.overflows) + unless_zero("· clip", audio.clipped));
}

void add_path_rows(const DisplayPathSnapshot& path, Rows& row) {
    if (path.kind == DisplayPathKind::None) return;
    const bool texture = path.kind == DisplayPathKind::Texture;
    const std::optional<std::int64_t> took = texture ? path.texture_present_us : path.last_copy_us;
    row(kPath, LocalizedText(texture ? kTexture : kSharedBuffer).to_string());
    row(kPresent, took ? QString::number(*took) + " us" : QStringLiteral("—"));
}

std::vector<DiagnosticsReport::Notice> notices_of(const DiagnosticsSources& from) {
    std::vector<DiagnosticsReport::Notice> notices;
    const auto add = [&](const std::string& text, bool is_warning, const Text& form = Text(u"%1")) {
        if (!text.empty())
            notices.push_back({LocalizedText(form, {QString::fromStdString(text)}).to_string(), is_warning});
    };
    if (from.stats.decoder_issues > 0 && !from.stats.decoder_issue.empty())
        notices.push_back(
            {LocalizedText(kIssues).to_string() + ": " + QString::fromStdString(from.stats.decoder_issue),
             true});
    add(from.stats.audio.error_text, true);
    add(from.stats.audio.info_text, false);
    add(from.stats.audio.device_name, false, kDevice);
    if (from.path.kind != DisplayPathKind::Texture)
        add(from.path.error.toStdString(), from.path.error != "texture path not on this platform");
    return notices;
}

}  // namespace

DiagnosticsReport diagnostics_report(const DiagnosticsSources& sources) {
    DiagnosticsReport report;
    Rows row(report);
    add_picture_rows(sources, row);
    add_decoding_rows(sources.stats, row);
    add_audio_rows(sources.stats.audio, row);
    add_path_rows(sources.path, row);
    report.notices = notices_of(sources);
    return report;
}

}  // namespace quillomar::app

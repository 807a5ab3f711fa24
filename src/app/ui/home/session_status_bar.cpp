#include "app/ui/home/session_status_bar.h"

#include <QPainter>
#include <cmath>

#include "app/core/common/common_texts.h"
#include "app/ui/controls/clickable_widget.h"
#include "app/ui/controls/horizontal_scroll_area.h"
#include "app/ui/controls/label.h"
#include "app/ui/controls/layout.h"
#include "app/ui/controls/status.h"
#include "app/ui/theme/drawing.h"

namespace quillomar::app {
namespace {

constexpr Text kReady{u"Ready", u"就绪", u"就緒"};
constexpr Text kProbing{u"Probing…", u"正在探测…", u"正在探測…"};
constexpr Text kNoAnswer{u"Not connected", u"未连接", u"未連線"};
constexpr Text kNoRelay{u"No relay available", u"无可用 POP", u"沒有可用的中繼"};
constexpr Text kLatency{u"Relay %1 ms", u"中继 %1 ms", u"中繼 %1 ms"};
constexpr Text kNoLatency{u"Relay latency not measured", u"中继延迟未测量", u"中繼延遲尚未測量"};
constexpr Text kDirect{u"Direct", u"直连", u"直接連線"};
constexpr Text kRelay{u"Relay", u"中继", u"中繼"};
constexpr Text kPathProbing{u"Path probing", u"正在探测路径", u"正在探測路徑"};
constexpr Text kEncryption{u"Encryption %1", u"加密 %1", u"加密 %1"};

constexpr int kHeight = 28, kAround = 8;

class InlineTextButton : public ClickableWidget {
 public:
    InlineTextButton(const char* name, LocalizedText text)
        : ClickableWidget(name, std::move(text), kInnerRadius, 1) {}
    QSize sizeHint() const override {
        return {static_cast<int>(std::ceil(2 * kAround + text_width(text(), kType))), 22};
    }

 protected:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        draw_box(painter, rect(), kInnerRadius, faded(app_palette().accent, 0.14 * hover()));
        draw_text(painter, rect(), text(), kType, app_palette().accent, Qt::AlignHCenter);
    }

 private:
    static constexpr TextStyle kType{10, kSemibold};
};

Label* text(const char* name) {
    auto* const label = new Label(name, {}, kCaption, &AppPalette::label_secondary);
    label->set_lines(1);
    label->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Preferred);
    return label;
}

/// Returns a widget with a separating dot and the label. Both scroll and disappear together.
QWidget* with_separator(Label* label) {
    auto* const dot = new Label(LocalizedText(QStringLiteral("·")), kCaption, &AppPalette::label_tertiary);
    QWidget* const both = make_widget(row({kAround, dot, kAround, label}));
    both->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Preferred);
    return both;
}

/// Returns the name or the state of the relay. Empty if neither is known.
LocalizedText relay_text(const SessionStatusState& now) {
    if (now.session_pop) return LocalizedText(QString::fromStdString(*now.session_pop));
    if (!now.probe_status) return {};
    switch (now.probe_status->state) {
        case bridge::PopProbeState::Ready:
            return LocalizedText(QString::fromStdString(now.probe_status->display_text));
        case bridge::PopProbeState::Failed: return kNoAnswer;
        case bridge::PopProbeState::NoAssignedPops: return kNoRelay;
        default: return {};
    }
}

LocalizedText path_text(const QString& path) {
    if (path == "direct" || path == "manual_direct") return kDirect;
    if (path == "relay" || path == "relay_tcp") return kRelay;
    return kPathProbing;
}

}  // namespace

SessionStatusBar::SessionStatusBar(App& app)
    : app_(app),
      status_(app.library, app.sessions, app.remote_sessions),
      dot_(new StatusDot("status-dot", MacStatusKind::Pending, 6)),
      state_(text("status-state")),
      pop_(text("status-pop")),
      retry_(new InlineTextButton("status-retry", kRetry)),
      latency_(text("status-latency")),
      path_(text("status-path")),
      encryption_(text("status-encryption")) {
    setObjectName("session-status-bar");
    setFixedHeight(kHeight);
    auto* const version = text("status-version");
    version->set_text(LocalizedText("v" + app.start.app_version()));
    auto* const line =
        make_widget(row({dot_, 6, state_, with_separator(pop_), 6, retry_, with_separator(latency_),
                         with_separator(path_), with_separator(encryption_), with_separator(version)}));
    constexpr int kEdge = 12 - HorizontalScrollArea::kMargin;
    setLayout(row({stretched(new HorizontalScrollArea(line))}, {kEdge, 0, kEdge, 0}));
    connect(static_cast<InlineTextButton*>(retry_), &InlineTextButton::clicked, &app.account,
            &AccountSessionManager::probe_active_pop);
    // If the account service answers, the network may be back.
    connect(&app.device_list, &DeviceList::loaded, this, [this] {
        const auto& probe = status_.state().probe_status;
        if (probe && probe->failed) app_.account.probe_active_pop();
    });
    connect(&status_, &SessionStatus::changed, this, &SessionStatusBar::refresh);
    refresh();
}

void SessionStatusBar::refresh() {
    const SessionStatusState& now = status_.state();
    const bool failed = now.probe_status && now.probe_status->failed;
    const bool pending =
        !now.session_pop && (!now.probe_status || now.probe_status->state == bridge::PopProbeState::Probing);
    const MacStatusKind kind = failed    ? MacStatusKind::Warn
                               : pending ? MacStatusKind::Pending
                                         : MacStatusKind::Ok;
    dot_->set_kind(kind);
    state_->set_text(kind == MacStatusKind::Ok ? kReady : kProbing);
    const LocalizedText relay = relay_text(now);
    pop_->set_text(relay);
    pop_->parentWidget()->setVisible(!relay.empty());
    retry_->setVisible(failed);
    latency_->set_text(now.pop_rtt_ms ? LocalizedText(kLatency, {QString::number(*now.pop_rtt_ms)})
                                      : LocalizedText(kNoLatency));
    if (now.connection_path) path_->set_text(path_text(*now.connection_path));
    path_->parentWidget()->setVisible(now.connection_path.has_value());
    if (now.crypto_suite) encryption_->set_text({kEncryption, {QString::fromStdString(*now.crypto_suite)}});
    encryption_->parentWidget()->setVisible(now.crypto_suite.has_value());
}

void SessionStatusBar::showEvent(QShowEvent*) { status_.start_session_status_polling(); }

void SessionStatusBar::hideEvent(QHideEvent*) { status_.stop_session_status_polling(); }

void SessionStatusBar::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.fillRect(rect(), is_dark() ? QColor(0x1B, 0x1B, 0x1D) : QColor(0xE3, 0xE3, 0xE5));
    painter.fillRect(QRectF(0, 0, width(), hairline(painter)), app_palette().separator);
}

}  // namespace quillomar::app

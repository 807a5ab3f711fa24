#include "app/ui/hosting/host_status_widgets.h"

#include <QPainter>
#include <QScrollBar>
#include <cmath>

#include "app/ui/controls/containers.h"
#include "app/ui/controls/layout.h"
#include "app/ui/theme/drawing.h"

namespace quillomar::app {
namespace {

constexpr Text kStopped{u"Stopped", u"Stopped", u"已停止"};
constexpr Text kRunning{u"Running", u"Running", u"執行中"};
constexpr Text kRunningAs{u"Running · %1", u"Running · %1", u"執行中 · %1"};
constexpr Text kPermissionsUnknown{u"Permissions unknown", u"权限 未知", u"權限不明"};
constexpr Text kPermissionsMissing{u"Permissions missing: %1", u"权限缺 %1 项", u"缺少 %1 項權限"};
constexpr Text kPermissionsReady{u"Permissions ready", u"权限 Ready", u"權限就緒"};
constexpr Text kStartsAtLogin{u"Starts at login", u"开机自启 On", u"開機自動啟動"};
constexpr Text kStaysOff{u"Does not start at login", u"开机自启 Off", u"開機不自動啟動"};

constexpr Text kNoData{u"No status from the helper service", u"无运行数据", u"沒有執行資料"};
constexpr Text kStaleData{u"No recent status from the helper service", u"无运行数据 (心跳陈旧)",
                          u"沒有近期的執行資料"};
constexpr Text kRuntimeStatus{u"Status", u"运行状态", u"執行狀態"};
constexpr Text kVerified{u"Verified", u"Verified", u"已驗證"};
constexpr Text kChecking{u"Checking…", u"正在检查…", u"正在檢查…"};
constexpr Text kRelayChecking{u"%1: Checking…", u"%1：正在检查…", u"%1：正在檢查…"};
constexpr Text kUnverified{u"Unverified", u"Unverified", u"未驗證"};
constexpr Text kEpoch{u"· epoch %1", u"· epoch %1", u"· 快照編號 %1"};
constexpr Text kEpochAndControllers{u"· epoch %1 · %2 controllers", u"· epoch %1 · %2 controllers",
                                    u"· 快照編號 %1 · %2 個控制端"};
constexpr Text kUptime{u"uptime %1 · %2", u"uptime %1 · %2", u"已執行 %1 · %2"};

constexpr Text kLog{u"Log", u"日志", u"記錄"};
constexpr Text kNoLog{u"Nothing logged yet", u"暂无日志", u"尚無記錄"};

constexpr Text kNotRegistered{u"Not registered", u"未注册", u"未註冊"};
constexpr Text kRegistering{u"Registering…", u"正在注册…", u"正在註冊…"};
constexpr Text kRegistered{u"Registered ✓", u"已注册 ✓", u"已註冊 ✓"};
constexpr Text kRegistrationFailed{u"Registration failed", u"注册失败", u"註冊失敗"};

constexpr TextStyle kChipType{12.5, kSemibold};
constexpr double kChipIcon = 14;
constexpr double kDot = 8;

constexpr QColor kLogFill{0x1C, 0x1C, 0x1E};
constexpr QColor kLogText{255, 255, 255, 0xD8};
constexpr QColor kLogFaint{255, 255, 255, 0x8A};

}  // namespace

// Chips

StatusChipRow::StatusChipRow(const char* name) {
    setObjectName(name);
    QSizePolicy policy(QSizePolicy::Preferred, QSizePolicy::Minimum);
    policy.setHeightForWidth(true);
    setSizePolicy(policy);
}

void StatusChipRow::set_chips(std::vector<StatusChip> chips) {
    chips_ = std::move(chips);
    QStringList texts;
    for (const StatusChip& chip : chips_) texts << chip.text.to_string();
    setAccessibleName(texts.join(u", "));
    updateGeometry();
    update();
}

std::vector<QRectF> StatusChipRow::chip_rects(double width) const {
    constexpr double kSpacing = 12, kLineSpacing = 8;
    std::vector<QRectF> rects;
    double x = 0, y = 0;
    for (const StatusChip& chip : chips_) {
        const double text = std::ceil(text_width(chip.text.to_string(), kChipType)) + 1;
        const QSizeF size =
            chip.icon ? QSizeF(10 + kChipIcon + 6 + text + 10, 28) : QSizeF(kDot + 6 + text, 18);
        if (x > 0 && x + size.width() > width) {
            x = 0;
            y += size.height() + kLineSpacing;
        }
        rects.emplace_back(QPointF(x, y), size);
        x += size.width() + kSpacing;
    }
    return rects;
}

QSize StatusChipRow::sizeHint() const {
    const auto all = chip_rects(QWIDGETSIZE_MAX);
    return all.empty() ? QSize(0, 0) : QSizeF(all.back().right(), all.back().bottom()).toSize();
}

int StatusChipRow::heightForWidth(int width) const {
    const auto all = chip_rects(width);
    return all.empty() ? 0 : qRound(all.back().bottom());
}

void StatusChipRow::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    const auto all = chip_rects(width());
    for (std::size_t i = 0; i < all.size(); ++i) {
        const auto& [icon, colour, text] = chips_[i];
        const QRectF& place = all[i];
        QRectF sign(place.topLeft(), QSizeF(kDot, place.height()));
        if (icon) {
            draw_tinted_box(painter, place, kControlRadius, colour.now());
            sign = QRectF(place.left() + 10, place.top(), kChipIcon, place.height());
            draw_icon(painter, sign, icon, kChipIcon, colour.now());
        } else {
            draw_box(painter, QRectF(sign.left(), sign.center().y() - kDot / 2, kDot, kDot), kDot / 2,
                     colour.now());
        }
        draw_text(painter,
                  QRectF(sign.right() + 6, place.top(), place.right() - sign.right() - 6, place.height()),
                  text.to_string(), kChipType, app_palette().label_primary);
    }
}

std::vector<StatusChip> host_status_chips(const HelperServiceStatus& service,
                                          const std::optional<HostPermissionProbe>& permissions) {
    const ThemeColor good = &AppPalette::success, neutral = &AppPalette::neutral;
    std::vector<StatusChip> chips;
    if (!service.running) {
        chips.push_back({"stop-circle", neutral, kStopped});
    } else {
        chips.push_back({"play-circle", good,
                         service.pid ? LocalizedText(kRunningAs, {QString::number(*service.pid)})
                                     : LocalizedText(kRunning)});
    }
    switch (host_perms_state_of(permissions)) {
        case HostPermsState::Unknown:
            chips.push_back({"question-circle", neutral, kPermissionsUnknown});
            break;
        case HostPermsState::Missing:
            chips.push_back({"shield-exclamation",
                             &AppPalette::warning,
                             {kPermissionsMissing, {QString::number(missing_permissions(permissions))}}});
            break;
        case HostPermsState::Ready: chips.push_back({"shield-check", good, kPermissionsReady}); break;
    }
    chips.push_back(service.installed ? StatusChip{"power", good, kStartsAtLogin}
                                      : StatusChip{"power", neutral, kStaysOff});
    return chips;
}

// Runtime status

RuntimeStatusCard::RuntimeStatusCard()
    : no_data_text_(new Label("host-no-runtime-data", {}, kBody, &AppPalette::label_secondary)),
      no_data_(make_widget(row({new IconView("cloud-slash", 16), 10, stretched(no_data_text_)}))),
      version_(new Label("host-version", {}, kSmall, &AppPalette::label_secondary)),
      pops_(new StatusChipRow("host-pops")),
      shield_(new IconView("shield-check", 14)),
      verified_(new Label("host-verified", {}, kStrong)),
      trust_(new Label("host-trust", {}, kBody, &AppPalette::label_secondary)),
      uptime_(new Label("host-uptime", {}, kBody, &AppPalette::label_secondary)),
      data_(make_widget(column({row({new Label(kRuntimeStatus, kTitle), kStretch, version_}), 12, pops_, 12,
                                row({shield_, 8, verified_, 6, stretched(trust_)}), 8,
                                row({new IconView("clock", 14), 8, stretched(uptime_)})}))) {
    setLayout(column({new Card(column({no_data_, data_}))}));
}

void RuntimeStatusCard::show_status(const std::optional<HostRuntimeStatus>& status, std::int64_t now_ms) {
    const bool usable = status && !is_heartbeat_stale(*status, now_ms);
    no_data_->setVisible(!usable);
    data_->setVisible(usable);
    no_data_text_->set_text(status ? kStaleData : kNoData);
    if (!usable) return;

    version_->set_text(LocalizedText("v" + QString::fromStdString(status->host_version)));
    const std::chrono::milliseconds uptime(status->written_at_ms - status->started_at_ms);
    // The daemon reaches its relays within seconds, and receives the list of controllers within a minute
    // after its first registration.
    constexpr std::chrono::minutes kMaxCheckTime{2};
    const bool has_just_started = uptime < kMaxCheckTime;
    std::vector<StatusChip> pops;
    for (const HostPopStatus& pop : status->pops) {
        const QString region = QString::fromStdString(pop.region);
        if (pop.relay_live) {
            pops.push_back({nullptr, &AppPalette::success, LocalizedText(region)});
        } else if (has_just_started) {
            pops.push_back({nullptr, &AppPalette::neutral, {kRelayChecking, {region}}});
        } else {
            pops.push_back({nullptr, &AppPalette::danger, LocalizedText(region)});
        }
    }
    pops_->set_chips(std::move(pops));

    const auto& [verified, epoch, controllers] = status->trust;
    const bool checking = !verified && epoch == 0 && has_just_started;
    const ThemeColor colour = verified   ? &AppPalette::success
                              : checking ? &AppPalette::label_secondary
                                         : &AppPalette::danger;
    shield_->set_icon(verified || checking ? "shield-check" : "shield-exclamation", colour);
    verified_->set_colour(verified ? &AppPalette::success_text : colour);
    verified_->set_text(verified ? kVerified : checking ? kChecking : kUnverified);
    trust_->set_text(checking ? LocalizedText()
                              : LocalizedText(controllers > 0 ? kEpochAndControllers : kEpoch,
                                              {QString::number(epoch), QString::number(controllers)}));
    uptime_->set_text(
        {kUptime,
         {format_uptime(uptime), QString::fromStdString(status->lan_addr.value_or(status->bind_addr))}});
}

DaemonLogBox::DaemonLogBox()
    : copy_(new CopyIconButton("host-log-copy", kLogFaint)),
      text_(new Label("host-log-lines", {}, {11.5, 400, true}, kLogText)),
      empty_(new Label("host-log-empty", kNoLog, kBody, kLogFaint)),
      scroll_(new ScrollArea(text_, kLogText)) {
    constexpr int kHeight = 220;
    text_->setAlignment(Qt::AlignTop);
    scroll_->setFixedHeight(kHeight);
    auto* const title = new Label(kLog, kStrong, kLogText);
    copy_->setAccessibleDescription(title->text());
    setLayout(column({row({title, kStretch, copy_}), 8, scroll_, empty_}, {14, 8, 8, 12}));
    QScrollBar* const bar = scroll_->verticalScrollBar();
    connect(bar, &QScrollBar::rangeChanged, this, [this, bar] {
        if (at_end_) bar->setValue(bar->maximum());
    });
    connect(copy_, &CopyIconButton::clicked, this, [this] { copy_->copy(lines_.join(u'\n')); });
    set_lines({});
}

void DaemonLogBox::set_lines(const QStringList& lines) {
    const QScrollBar* const bar = scroll_->verticalScrollBar();
    at_end_ = bar->value() == bar->maximum();
    lines_ = lines;
    text_->set_text(LocalizedText(lines.join(u'\n')));
    scroll_->setVisible(!lines.isEmpty());
    empty_->setVisible(lines.isEmpty());
    copy_->setEnabled(!lines.isEmpty());
}

void DaemonLogBox::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    draw_box(painter, rect(), kCardRadius, kLogFill, kOverlayEdge);
    painter.fillRect(QRectF(0, copy_->geometry().bottom() + 4, width(), hairline(painter)), kOverlayEdge);
}

// Account registration

RegistrationStatusRow::RegistrationStatusRow(LocalizedText label, LocalizedText hint)
    : hint_(std::move(hint)),
      state_(new Label("host-registration-state", {}, kStrong)),
      error_(new Label("host-registration-error", {}, kSmall, &AppPalette::label_secondary)) {
    constexpr int kLabelWidth = 92;
    auto* const name = new Label(std::move(label), kBody, &AppPalette::label_secondary);
    name->setFixedWidth(kLabelWidth);
    setLayout(row({LayoutItem(name).aligned(Qt::AlignTop), 12, stretched(column({state_, 4, error_}))}));
}

void RegistrationStatusRow::show_registration(const HostRegistration& registration) {
    using State = HostRegistration::State;
    const auto show = [&](const LocalizedText& text, ThemeColor colour = &AppPalette::label_secondary) {
        state_->set_colour(colour);
        state_->set_text(text);
    };
    switch (registration.state) {
        case State::Idle: show(kNotRegistered); break;
        case State::InProgress: show(kRegistering); break;
        case State::Registered: show(kRegistered, &AppPalette::success_text); break;
        case State::Failed: show(kRegistrationFailed, &AppPalette::danger); break;
        case State::Unavailable: show(hint_); break;
    }
    const bool explained = registration.state == State::Failed && !registration.error.empty();
    error_->set_text(explained ? host_registration_error_text(registration.error) : LocalizedText());
}

}  // namespace quillomar::app

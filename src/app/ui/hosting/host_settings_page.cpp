#include "app/ui/hosting/host_settings_page.h"

#include <QGuiApplication>

#include "app/core/common/common_texts.h"
#include "app/core/common/coroutine.h"
#include "app/core/common/system_clipboard.h"
#include "app/core/hosting/host_texts.h"
#include "app/ui/controls/bars.h"
#include "app/ui/controls/containers.h"
#include "app/ui/controls/dialog.h"
#include "app/ui/controls/layout.h"
#include "app/ui/controls/scroll_page.h"
#include "app/ui/hosting/add_this_computer_dialog.h"
#include "app/ui/hosting/permanent_password_dialog.h"
#include "base/clock.h"

namespace quillomar::app {
namespace {

constexpr Text kPage{u"Remote Access (This Device)", u"远程访问（本设备）", u"遠端存取（本裝置）"};
constexpr Text kRecheck{u"Recheck", u"重新检查", u"重新檢查"};

constexpr Text kAllow{u"Allow this device to be controlled", u"允许本设备被控制", u"允許本裝置被控制"};
constexpr Text kOff{u"Off — turning on installs a launch-at-startup helper service",
                    u"已关闭 — 开启后将安装开机自启的辅助服务",
                    u"已關閉 — 開啟後將安裝開機自動啟動的輔助服務"};
constexpr Text kNotRunning{u"Installed but not running (restarts by itself; press \"Recheck\")",
                           u"已安装但未运行（会自动重启；可点「重新检查」）",
                           u"已安裝但未執行（會自動重新啟動；可按「重新檢查」）"};
constexpr Text kRunning{u"Helper service running", u"辅助服务运行中", u"輔助服務執行中"};
constexpr Text kRunningAs{u"Helper service running (pid %1)", u"辅助服务运行中（pid %1）",
                          u"輔助服務執行中（pid %1）"};

constexpr Text kTechnicalId{u"Technical ID", u"技术标识", u"技術識別碼"};
constexpr Text kAccessId{u"Access ID", u"访问 ID", u"存取 ID"};
constexpr Text kNoId{u"Assigned after you allow this device to be controlled", u"允许本设备被控制后分配",
                     u"允許本裝置被控制後指派"};
constexpr Text kIdCopied{u"Access ID copied", u"访问 ID 已复制", u"存取 ID 已複製"};
constexpr Text kIdPending{u"No access ID yet · assigned when this device is registered to your account",
                          u"尚无访问 ID · 注册到你的账号后自动分配",
                          u"尚無存取 ID · 註冊至你的帳號後自動指派"};
constexpr Text kWhatIdIsFor{u"Controllers use this ID to connect", u"控制端使用此 ID 进行连接",
                            u"控制端使用此 ID 進行連線"};

constexpr Text kAuthorization{u"Authorization Method", u"授权方式", u"授權方式"};
constexpr Text kOldConfig{u"(using legacy plist config)", u"（正在使用旧版 plist 配置）",
                          u"（正在使用舊版 plist 設定）"};
constexpr Text kNoAuth{u"Configurable after you allow this device to be controlled",
                       u"允许本设备被控制后可配置", u"允許本裝置被控制後可設定"};
constexpr Text kAccountTrust{u"Account authorization only (passwordless)", u"仅账号授权（免密码）",
                             u"僅帳號授權（免密碼）"};
constexpr Text kAccountTrustMeans{u"Only controllers approved by this account can connect — no password",
                                  u"仅本账号批准的控制端可以连接 — 无需密码",
                                  u"僅本帳號核准的控制端可以連線 — 無需密碼"};
constexpr Text kPermanent{u"Permanent password (unattended)", u"永久密码（无人值守）",
                          u"永久密碼（無人值守）"};
constexpr Text kPermanentSet{u"Password set — click to change", u"已设置密码 — 点击更改",
                             u"已設定密碼 — 點一下以變更"};
constexpr Text kPermanentMeans{u"Set a fixed password for controllers without an account",
                               u"为没有账号的控制端设置固定密码", u"為沒有帳號的控制端設定固定密碼"};
constexpr Text kOneTime{u"One-time connection code (attended)", u"一次性连接码（有人值守）",
                        u"一次性連線碼（有人值守）"};
constexpr Text kOneTimeActive{u"Active one-time connection codes: %1 — issue below",
                              u"有 %1 个有效的一次性连接码 — 在下方签发",
                              u"有 %1 個有效的一次性連線碼 — 在下方簽發"};
constexpr Text kOneTimeMeans{u"Issue a one-time connection code for a controller without an account",
                             u"为没有账号的控制端签发一次性连接码", u"為沒有帳號的控制端簽發一次性連線碼"};
constexpr Text kIssueCode{u"Issue one-time connection code", u"签发一次性连接码", u"簽發一次性連線碼"};
constexpr Text kCodeTitle{u"One-time connection code", u"一次性连接码", u"一次性連線碼"};
constexpr Text kCodeMeans{
    u"Valid for %1 minutes and single-use. Send it to the person who connects, together with this computer's technical ID. It is for controllers without an account.",
    u"%1 分钟内有效，仅限使用一次。请将它与本机的技术标识一起发送给对方。它供没有账号的控制端使用。",
    u"%1 分鐘內有效，僅限使用一次。請將它與本機的技術識別碼一起傳送給對方。它供沒有帳號的控制端使用。"};

constexpr Text kRegistration{u"Account Registration Status", u"账号注册状态", u"帳號註冊狀態"};
constexpr Text kIdentity{u"Host identity", u"被控身份", u"被控身分"};
constexpr Text kEnableFirst{u"First allow this device to be controlled", u"请先允许本设备被控制",
                            u"請先允許本裝置被控制"};
constexpr Text kSignInFirst{u"Please sign in first", u"请先登录", u"請先登入"};
constexpr Text kEnterCode{u"Enter code", u"输入验证码", u"輸入驗證碼"};
constexpr Text kRegister{u"Register now / Retry", u"立即注册 / 重试", u"立即註冊 / 重試"};

constexpr Text kLog{u"Runtime log", u"运行日志", u"執行記錄"};
constexpr Text kWhatLogIs{u"Expand to view the helper service's live log (refreshes every 2 s)",
                          u"展开查看辅助服务的实时日志（每 2 秒刷新）",
                          u"展開檢視輔助服務的即時記錄（每 2 秒更新）"};

constexpr int kMaxWidth = 620;

Label* small_label(const char* name, LocalizedText text = {}) {
    return new Label(name, std::move(text), kSmall, &AppPalette::label_secondary);
}

}  // namespace

HostSettingsPage::HostSettingsPage(App& app)
    : app_(app),
      settings_(app.this_computer),
      recheck_(new MacButton("host-recheck", kRecheck, MacButtonVariant::Secondary, MacButtonSize::Regular,
                             "arrow-clockwise")),
      error_(new AlertPill("host-error")),
      chips_(new StatusChipRow("host-chips")),
      allowed_(new AllowSwitch("host-allowed", kAllow, app)),
      service_state_(small_label("host-service-state")),
      desktop_note_(new DesktopNote("host-desktop-note")),
      runtime_(new RuntimeStatusCard),
      access_id_(new DisplayIdText({})),
      access_id_row_(new QWidget),
      host_id_(new CopyableValueRow("host-id", kTechnicalId)),
      id_hint_(small_label("host-id-hint")),
      old_config_(small_label("host-old-config", kOldConfig)),
      no_auth_(small_label("host-no-auth", kNoAuth)),
      account_trust_(new HostRow("host-auth-account", "circle", kAccountTrust, kAccountTrustMeans)),
      permanent_password_(new HostRow("host-auth-password", "circle", kPermanent)),
      one_time_(new HostRow("host-auth-one-time", "circle", kOneTime)),
      issue_code_(new MacButton("host-issue-code", kIssueCode, MacButtonVariant::Accent)),
      issue_row_(make_widget(row({issue_code_, kStretch}, {8, 8, 8, 8}))),
      registration_(new RegistrationStatusRow(kIdentity, kEnableFirst)),
      register_(new MacButton("host-register", kRegister, MacButtonVariant::Accent)),
      log_toggle_(new HostRow("host-log-toggle", "chevron-right", kLog, kWhatLogIs)),
      log_(new DaemonLogBox) {
    auto* const bar = new TopBar("host-settings", kPage, {recheck_});
    QWidget* const error_row = make_widget(column({error_}, {0, 0, 0, 12}));
    setLayout(column(
        {bar, stretched(new ScrollPage(
                  column({error_row, chips_, 12, make_allow_card(), 12, runtime_, 12, make_id_card(), 12,
                          make_auth_card(), 12, make_registration_card(), 12, make_log_section(), kStretch}),
                  kMaxWidth))}));

    connect(bar, &TopBar::back, this, [this] { app_.navigator.leave(Page::HostSettings); });
    connect(recheck_, &MacButton::clicked, &settings_, &HostSettings::refresh_host_settings);
    connect(qGuiApp, &QGuiApplication::applicationStateChanged, this, [this](Qt::ApplicationState state) {
        // The user may have granted them.
        if (state == Qt::ApplicationActive) settings_.refresh_permissions();
    });
    connect(&settings_, &HostSettings::changed, this, &HostSettingsPage::refresh);
    connect(&app.registration, &Registration::changed, this, &HostSettingsPage::refresh_registration);
    connect(&app.account, &AccountSessionManager::changed, this, &HostSettingsPage::refresh_registration);
    refresh();
}

void HostSettingsPage::refresh() {
    const bool busy = app_.this_computer.busy();
    recheck_->set_ready(!busy);
    show_error();
    runtime_->show_status(settings_.runtime(), static_cast<std::int64_t>(base::unix_time_ms()));
    refresh_service();
    refresh_id();
    refresh_auth();
    refresh_registration();
    const bool log_shown = settings_.daemon_log_expanded();
    log_toggle_->set_icon(log_shown ? "chevron-down" : "chevron-right", &AppPalette::label_secondary);
    const bool first_lines = log_->empty() && !settings_.log_lines().isEmpty();
    if (log_shown && (log_->isHidden() || first_lines)) ensure_visible(log_);
    log_->setVisible(log_shown);
    log_->set_lines(settings_.log_lines());
}

void HostSettingsPage::show_error() {
    const QString before = error_->text();
    error_->set_text(settings_.error());
    error_->parentWidget()->setHidden(settings_.error().empty());
    if (!settings_.error().empty() && error_->text() != before) ensure_visible(error_);
}

// Remote control on or off

QWidget* HostSettingsPage::make_allow_card() {
    auto* const move_first = new Label(
        "host-translocated", is_app_translocated() ? LocalizedText(kMoveToApplications) : LocalizedText(),
        kStrong, &AppPalette::danger);
    connect(allowed_, &AllowSwitch::pressed, &settings_, [this] { settings_.set_error({}); });
    connect(&app_.this_computer, &ThisComputer::hosting_settled, &settings_,
            [this](bool, const HostHelperError* failure) {
                if (failure) settings_.set_error(failure->text());
            });
    QWidget* const place = make_widget(row({allowed_}));
    place->setDisabled(is_app_translocated());
    return new Card(
        column({row({stretched(column({new Label(kAllow, kTitle), 4, service_state_})), 12, place}), 12,
                move_first, 12, desktop_note_}));
}

void HostSettingsPage::refresh_service() {
    const HelperServiceStatus service = app_.this_computer.service().value_or(HelperServiceStatus());
    chips_->set_chips(host_status_chips(service, settings_.permissions()));
    desktop_note_->show_permissions(settings_.permissions().value_or(HostPermissionProbe()));
    if (!service.installed)
        service_state_->set_text(kOff);
    else if (!service.running)
        service_state_->set_text(kNotRunning);
    else
        service_state_->set_text(service.pid ? LocalizedText(kRunningAs, {QString::number(*service.pid)})
                                             : LocalizedText(kRunning));
}

// Access ID

QWidget* HostSettingsPage::make_id_card() {
    auto* const copy =
        new MacButton("host-copy-access-id", kCopy, MacButtonVariant::Plain, MacButtonSize::Small, "files");
    connect(copy, &MacButton::clicked, this, [this] {
        copy_text(app_.this_computer.access_id());
        app_.navigator.show_notice(kIdCopied);
    });
    access_id_row_->setLayout(row({access_id_, 12, copy, kStretch}));
    return new Card(column({new Label(kAccessId, kTitle), 8, access_id_row_, host_id_, 4, id_hint_, 4,
                            small_label("", kWhatIdIsFor)}));
}

void HostSettingsPage::refresh_id() {
    const QString access_id = app_.this_computer.access_id();
    const QString host_id = QString::fromStdString(app_.this_computer.host_id());
    access_id_->set_text(LocalizedText(group_access_id(access_id).join(u' ')));
    access_id_row_->setVisible(!access_id.isEmpty());
    host_id_->set_value(host_id);
    host_id_->setVisible(access_id.isEmpty() && !host_id.isEmpty());
    id_hint_->set_text(!access_id.isEmpty() ? LocalizedText() : host_id.isEmpty() ? kNoId : kIdPending);
}

// Authorization method

QWidget* HostSettingsPage::make_auth_card() {
    using Mode = HostAuthModeOption;
    for (const auto& [line, mode] : {std::pair{account_trust_, Mode::AccountTrust},
                                     {permanent_password_, Mode::PermanentPassword},
                                     {one_time_, Mode::OneTime}}) {
        connect(line, &HostRow::clicked, this, [this, mode = mode] { choose_host_auth_mode(mode); });
    }
    connect(issue_code_, &MacButton::clicked, this, &HostSettingsPage::issue_one_time_code);
    no_auth_->setContentsMargins(8, 8, 8, 8);
    // The title is indented like the text in the rows below it.
    return new Card(column({row({new Label(kAuthorization, kTitle), 8, stretched(old_config_)}, {8, 8, 8, 0}),
                            no_auth_, account_trust_, permanent_password_, one_time_, issue_row_}),
                    12);
}

void HostSettingsPage::refresh_auth() {
    using Mode = HostAuthModeOption;
    const auto& auth = app_.this_computer.auth();
    const bool busy = app_.this_computer.busy();
    const auto chosen = [&](Mode mode) { return auth && auth->mode == mode; };
    old_config_->setVisible(auth && auth->source == "env");
    no_auth_->setVisible(!auth);
    for (const auto& [line, mode] : {std::pair{account_trust_, Mode::AccountTrust},
                                     {permanent_password_, Mode::PermanentPassword},
                                     {one_time_, Mode::OneTime}}) {
        line->setVisible(auth.has_value());
        line->setEnabled(!busy);
        line->set_chosen(chosen(mode));
        line->set_icon(chosen(mode) ? "record-circle" : "circle",
                       chosen(mode) ? &AppPalette::accent : &AppPalette::label_secondary);
    }
    permanent_password_->set_subtitle(
        chosen(Mode::PermanentPassword) && auth->password_set ? kPermanentSet : kPermanentMeans);
    one_time_->set_subtitle(chosen(Mode::OneTime)
                                ? LocalizedText(kOneTimeActive, {QString::number(auth->one_time_active)})
                                : LocalizedText(kOneTimeMeans));
    issue_row_->setVisible(chosen(Mode::OneTime));
    issue_code_->set_busy(busy);
}

QFuture<void> HostSettingsPage::choose_host_auth_mode(HostAuthModeOption mode) {
    const auto& auth = app_.this_computer.auth();
    if (mode != HostAuthModeOption::PermanentPassword) {
        if (!auth || auth->mode != mode) settings_.set_host_auth_mode(mode);
        co_return;
    }
    const auto password = co_await PermanentPasswordDialog::open(this);
    if (password) settings_.set_host_auth_mode(mode, *password);
}

QFuture<void> HostSettingsPage::issue_one_time_code() {
    const auto issued = co_await settings_.issue_one_time_code();
    if (!issued) co_return;
    const std::int64_t minutes =
        (issued->expires_at_ms - static_cast<std::int64_t>(base::unix_time_ms())) / 60'000;
    const QString secret = QString::fromStdString(issued->code);
    keep_secret_local(secret);
    auto* const code = new CopyableValueRow("host-one-time-code", kCodeTitle, secret);
    auto* const meaning =
        new Label({kCodeMeans, {QString::number(minutes)}}, kBody, &AppPalette::label_secondary);
    // Controllers without an account can't look up the access ID.
    auto* const id = new CopyableValueRow("host-one-time-id", kTechnicalId,
                                          QString::fromStdString(app_.this_computer.host_id()));
    show_app_dialog(
        this,
        {.title = kCodeTitle,
         .content = make_widget(column(
             {code, 8, meaning, 12, new Label(kTechnicalId, kSmall, &AppPalette::label_secondary), 4, id})),
         .primary = {.label = kClose}});
}

// Account registration

QWidget* HostSettingsPage::make_registration_card() {
    connect(register_, &MacButton::clicked, this, &HostSettingsPage::register_host);
    return new Card(
        column({new Label(kRegistration, kTitle), 10, registration_, make_widget(column({14, register_}))}));
}

void HostSettingsPage::refresh_registration() {
    HostRegistration host = app_.registration.host();
    // The computer may have got its host id after the last attempt to register it.
    if (host.state == HostRegistration::State::Unavailable && !app_.this_computer.host_id().empty())
        host.state = HostRegistration::State::Idle;
    const bool signed_in = app_.account.session().has_value();
    registration_->show_registration(host);
    register_->set_text(!signed_in ? kSignInFirst : host.needs_totp ? kEnterCode : kRegister);
    register_->parentWidget()->setHidden(host.state == HostRegistration::State::Registered);
    register_->set_ready(signed_in);
    register_->set_busy(host.state == HostRegistration::State::InProgress);
}

void HostSettingsPage::register_host() {
    if (app_.registration.host().needs_totp)
        AddThisComputerDialog::open(this, app_.registration);
    else
        app_.registration.run_trust_startup_once();
}

// Log of the daemon

QWidget* HostSettingsPage::make_log_section() {
    connect(log_toggle_, &HostRow::clicked, this,
            [this] { settings_.set_daemon_log_expanded(!settings_.daemon_log_expanded()); });
    return new Card(column({log_toggle_, 8, log_}), 12);
}

}  // namespace quillomar::app

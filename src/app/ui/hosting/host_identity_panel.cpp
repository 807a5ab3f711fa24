#include "app/ui/hosting/host_identity_panel.h"

#include <QSysInfo>

#include "app/core/hosting/host_texts.h"
#include "app/ui/controls/containers.h"
#include "app/ui/controls/layout.h"
#include "app/ui/hosting/allow_switch.h"

namespace quillomar::app {
namespace {

constexpr Text kThisDevice{u"This device", u"本设备", u"本裝置"};
constexpr Text kHost{u"Host", u"主机", u"主機"};
constexpr Text kAccessId{u"Access ID", u"访问 ID", u"存取 ID"};
constexpr Text kNone{u"—"};
constexpr Text kLoading{u"Loading...", u"加载中...", u"載入中…"};
constexpr Text kAliasFailed{u"Failed to load the access ID", u"访问 ID 加载失败", u"存取 ID 載入失敗"};
constexpr Text kSignedOut{u"Sign in to see it", u"登录后即可查看", u"登入後即可查看"};
constexpr Text kNoAlias{u"No access ID yet · register this device again", u"尚无访问 ID · 请重新注册本设备",
                        u"尚無存取 ID · 請重新註冊本裝置"};
constexpr Text kPassword{u"Access password", u"访问密码", u"存取密碼"};
constexpr Text kEnabled{u"Enabled", u"已启用", u"已啟用"};
constexpr Text kNotEnabled{u"Not enabled", u"未启用", u"未啟用"};
constexpr Text kAdvanced{u"Advanced", u"高级", u"進階"};
constexpr Text kTechnicalId{u"Technical ID", u"技术标识", u"技術識別碼"};
constexpr Text kUnavailable{u"Unavailable · %1", u"不可用 · %1", u"無法使用 · %1"};

QWidget* identity_row(LocalizedText name, const std::vector<LayoutItem>& value) {
    constexpr int kNameWidth = 116;
    auto* const label = new Label(std::move(name), kBody, &AppPalette::label_secondary);
    label->setFixedWidth(std::max(kNameWidth, label->sizeHint().width()));
    QHBoxLayout* const content = row({label, 12}, {12, 6, 8, 6});
    add(*content, value);
    QWidget* const line = make_widget(content);
    line->setMinimumHeight(40);
    return line;
}

}  // namespace

HostIdentityPanel::HostIdentityPanel(App& app)
    : app_(app),
      access_state_(new Label("identity-access-state")),
      access_id_(new DisplayIdText({})),
      copy_access_id_(new CopyIconButton("identity-copy-display-id")),
      allowed_row_(identity_row(
          kAllowRemoteControl,
          {kStretch, new AllowSwitch("identity-allow-remote-control", kAllowRemoteControl, app)})),
      password_dot_(new StatusDot),
      password_state_(new Label("identity-password-state")),
      advanced_(new IconButton("identity-advanced-toggle", "chevron-down", kAdvanced)),
      technical_state_(new Label("identity-technical-state")),
      technical_id_(new CopyableValueRow("identity-technical-host-id", kTechnicalId)),
      technical_row_(identity_row(kTechnicalId, {stretched(technical_state_), stretched(technical_id_)})) {
    technical_state_->set_lines(4);
    auto* const host = new Label("identity-hostname", LocalizedText(QSysInfo::machineHostName()));
    host->set_lines(2);
    setLayout(column({new GroupedSection(
        kThisDevice,
        {identity_row(kHost, {stretched(host)}),
         identity_row(kAccessId, {stretched(access_state_), stretched(access_id_), 8, copy_access_id_}),
         allowed_row_, identity_row(kPassword, {password_dot_, 8, stretched(password_state_)}),
         identity_row(kAdvanced, {kStretch, advanced_}), technical_row_})}));

    connect(copy_access_id_, &CopyIconButton::clicked, this,
            [this] { copy_access_id_->copy(app_.this_computer.access_id()); });
    connect(advanced_, &IconButton::clicked, this, [this] {
        advanced_open_ = !advanced_open_;
        refresh();
    });
    connect(&app.this_computer, &ThisComputer::changed, this, &HostIdentityPanel::refresh);
    connect(&app.this_computer, &ThisComputer::hosting_settled, this,
            [this](bool, const HostHelperError* failure) {
                if (failure) app_.navigator.show_notice(failure->text());
            });
    connect(&app.account, &AccountSessionManager::session_installed, this,
            [this] { app_.this_computer.load_host_alias(); });
    app.this_computer.refresh();
    refresh();
}

void HostIdentityPanel::refresh() {
    advanced_->set_icon(advanced_open_ ? "chevron-up" : "chevron-down");
    technical_row_->setVisible(advanced_open_);
    // Users can turn it off without signing in, but not on.
    const auto& service = app_.this_computer.service();
    allowed_row_->setVisible(service && service->installed);
    const auto& auth = app_.this_computer.auth();
    const bool has_password = auth && auth->mode == HostAuthModeOption::PermanentPassword;
    password_dot_->set_kind(has_password ? MacStatusKind::Ok : MacStatusKind::Off);
    password_state_->set_text(has_password ? kEnabled : kNotEnabled);
    show_access_id();
    show_technical_id();
}

void HostIdentityPanel::show_access_id() {
    const ThisComputer& computer = app_.this_computer;
    const QString id = computer.hosts_loading() ? QString() : computer.access_id();
    access_id_->set_text(LocalizedText(group_access_id(id).join(u' ')));
    access_id_->setVisible(!id.isEmpty());
    copy_access_id_->setVisible(!id.isEmpty());
    access_state_->setVisible(id.isEmpty());
    const bool never_hosted = computer.host_id().empty() && computer.identity_error().empty();
    const bool signed_out = !app_.account.session();  // only the account knows the access ID
    const bool unregistered =
        !never_hosted && !signed_out && !computer.hosts_loading() && computer.hosts_error().empty();
    access_state_->setObjectName(unregistered ? "identity-unregistered" : "identity-access-state");
    access_state_->set_colour(unregistered ? &AppPalette::danger : &AppPalette::label_secondary);
    access_state_->set_text(never_hosted               ? LocalizedText(kNone)
                            : signed_out               ? kSignedOut
                            : unregistered             ? kNoAlias
                            : computer.hosts_loading() ? kLoading
                                                       : kAliasFailed);
}

void HostIdentityPanel::show_technical_id() {
    const ThisComputer& computer = app_.this_computer;
    const bool failed = !computer.identity_loading() && !computer.identity_error().empty();
    const QString id = QString::fromStdString(computer.host_id());
    technical_id_->set_value(id);
    technical_id_->setVisible(!id.isEmpty());
    technical_state_->setVisible(id.isEmpty());
    technical_state_->set_colour(failed ? &AppPalette::danger : &AppPalette::label_secondary);
    if (failed)
        technical_state_->set_text({kUnavailable, {QString::fromStdString(computer.identity_error())}});
    else
        technical_state_->set_text(computer.identity_loading() ? kLoading : kNone);
}

}  // namespace quillomar::app

#include "app/ui/trust/device_grant_panel.h"

#include "app/core/account/user_profile.h"
#include "app/ui/controls/containers.h"
#include "app/ui/controls/layout.h"
#include "app/ui/controls/scroll_page.h"

namespace quillomar::app {
namespace {

using State = DeviceGrantState;

constexpr Text kPermission{u"设备授权 · 远控权限"};
constexpr Text kRefresh{u"刷新状态"};
constexpr Text kRefreshing{u"刷新中"};
constexpr Text kGovernanceNote{
    u"Governance controllers — scope and revocation — are managed by the account owner in the portal and the keymachine ceremony; they do not use the device-authorization quota.",
    u"治理控制端的授权范围与撤销由账号所有者在门户及密钥机仪式中管理，与设备授权配额无关。",
    u"治理控制端的授權範圍與撤銷由帳號擁有者在入口網站及金鑰機儀式中管理，與裝置授權配額無關。"};

constexpr Text kDeviceLabel{u"设备名"};
constexpr Text kCreatedAt{u"申请时间"};
constexpr Text kExpiresAt{u"申请有效期至"};
constexpr Text kApprovedAt{u"批准时间"};
constexpr Text kGrantedAt{u"生效时间"};
constexpr Text kNotAfter{u"授权有效期至"};
constexpr Text kSeePortal{u"以门户「设备授权」页显示为准"};

constexpr Text kLoadFailed{u"授权状态读取失败：%1"};
constexpr Text kNotConfigured{
    u"设备授权尚未启用，请稍后再试。服务端尚未配置签发通道，启用后再回到此处申请或批准；如有疑问请联系管理员。"};
constexpr Text kNewKey{u"Create a new key and request again", u"生成新密钥并重新申请",
                       u"產生新金鑰並重新申請"};
constexpr Text kRequest{u"申请远控权限"};
constexpr Text kRequestAgain{u"重新申请"};

constexpr Text kEnterCodeToApprove{u"输入账号动态码以批准本设备"};
constexpr Text kEnterCodeToIssue{u"输入账号动态码以重试签发"};
constexpr Text kWhichCode{u"使用登录账号绑定的动态码（账号 TOTP），不是密钥机操作员码。"};
constexpr Text kCode{u"账号动态码（6 位）"};
constexpr Text kApprove{u"批准"};
constexpr Text kIssueAgain{u"重试签发"};
constexpr Text kReject{u"拒绝"};
constexpr Text kAdminApproves{u"需要账号所有者或管理员在门户批准。当前登录账号无权批准或拒绝设备授权。"};
constexpr Text kOwnerApproves{
    u"等待账号所有者在门户「设备授权」页用账号动态码批准。如需在本机批准，请先为登录账号绑定动态码。"};
constexpr Text kHowToRevoke{u"如需撤销本设备授权，请在门户「设备授权」页操作。"};

std::optional<Words> shown(const std::optional<base::UtcTime>& time) {
    if (!time) return std::nullopt;
    return Words(format_local_date_time_minutes(*time));
}

}  // namespace

DeviceGrantPanel::DeviceGrantPanel(App& app)
    : app_(app),
      header_(new QBoxLayout(QBoxLayout::LeftToRight)),
      pill_(new StatusPill("trust-grant-state")),
      refresh_(
          new MacButton("trust-grant-refresh", kRefresh, MacButtonVariant::Secondary, MacButtonSize::Small)),
      description_(new Label("trust-grant-description", {}, kBody, &AppPalette::label_secondary)),
      governance_note_(
          new Label("trust-governance-note", kGovernanceNote, kSmall, &AppPalette::label_secondary)),
      recover_(new MacButton("trust-grant-new-key", kNewKey, MacButtonVariant::Accent)),
      request_(new MacButton("trust-grant-request", kRequest, MacButtonVariant::Accent)),
      approval_title_(new Label("trust-approval-title", {}, kStrong)),
      code_(new PasswordField("trust-approval-code")),
      approve_(new MacButton("trust-approve", kApprove, MacButtonVariant::Accent)),
      reject_(new MacButton("trust-reject", kReject)),
      approval_(make_approval()),
      load_error_(new NoticeBox("trust-load-error", "exclamation-triangle", Tone::Negative)),
      not_configured_(new NoticeBox("trust-not-configured", "info-circle", Tone::Caution)),
      who_approves_(new NoticeBox("trust-who-approves", "info-circle", Tone::Caution)),
      how_to_revoke_(new Label("trust-how-to-revoke", kHowToRevoke, kSmall, &AppPalette::label_secondary)),
      action_error_(new NoticeBox("trust-action-error", "exclamation-triangle", Tone::Negative)),
      approval_status_(new NoticeBox("trust-approval-status", "check2", Tone::Positive)) {
    header_->setSpacing(8);
    header_->addLayout(row({new Label(kPermission, kTitle), 10, pill_, kStretch}), 1);
    header_->addWidget(refresh_);
    setLayout(column({new Card(column(
        {header_,         8,  description_,  12, governance_note_, 8, make_details(), 12, load_error_,   12,
         not_configured_, 16, recover_,      16, request_,         0, approval_,      12, who_approves_, 12,
         how_to_revoke_,  12, action_error_, 12, approval_status_}))}));

    TrustCenter& trust = app.trust_center;
    connect(refresh_, &MacButton::clicked, &trust, &TrustCenter::refresh_grants);
    connect(recover_, &MacButton::clicked, &trust, &TrustCenter::recover_revoked_key);
    connect(request_, &MacButton::clicked, &trust, &TrustCenter::request_grant_from_page);
    connect(approve_, &MacButton::clicked, this, [this] { decide(GrantDecision::Approve); });
    connect(reject_, &MacButton::clicked, this, [this] { decide(GrantDecision::Reject); });
    connect(code_, &QLineEdit::returnPressed, this, [this] { decide(GrantDecision::Approve); });
    take_six_digits(code_);
    connect(&trust, &TrustCenter::changed, this, &DeviceGrantPanel::refresh);
    connect(&app.controller_capability, &ControllerCapabilityStore::changed, this,
            &DeviceGrantPanel::refresh);
    refresh();
}

QWidget* DeviceGrantPanel::make_details() {
    const std::array<Text, 6> names{kDeviceLabel, kCreatedAt, kExpiresAt, kApprovedAt, kGrantedAt, kNotAfter};
    QVBoxLayout* const rows = column({});
    for (std::size_t i = 0; i < names.size(); ++i) {
        auto* const value = new Label("");
        details_[i] = {detail_row(names[i], value), value};
        add(*rows, {details_[i].row});
    }
    return box(rows, "trust-grant-details");
}

QWidget* DeviceGrantPanel::make_approval() {
    constexpr int kWidest = 320;
    auto* const code = new FormFieldFrame(code_, kCode);
    code->setMaximumWidth(kWidest);
    return box(column({new Divider, 16, approval_title_, 4,
                       new Label(kWhichCode, kSmall, &AppPalette::label_secondary), 12, code, 12,
                       row({approve_, 8, reject_, kStretch})}),
               "trust-approval");
}

void DeviceGrantPanel::resizeEvent(QResizeEvent*) {
    constexpr int kOneRow = 360;
    header_->setDirection(width() < kOneRow ? QBoxLayout::TopToBottom : QBoxLayout::LeftToRight);
}

void DeviceGrantPanel::decide(GrantDecision decision) {
    if (app_.trust_center.approve_from_page(decision, code_->text()))
        code_->clear();
    else
        code_->setFocus();
}

void DeviceGrantPanel::refresh() {
    const TrustCenterState& trust = app_.trust_center.state();
    const State state = app_.trust_center.panel_grant_state();
    const auto status = grant_status_view(state, trust.grant, trust.scope,
                                          is_account_admin(app_.account.profile()), base::utc_now());
    pill_->show_state(status.pill, status.tone);
    description_->say(status.description);
    refresh_->say(trust.loading ? kRefreshing : kRefresh);
    refresh_->set_busy(trust.loading);
    governance_note_->setVisible(state == State::Governance);
    how_to_revoke_->setVisible(state == State::Active);
    show_details(state);
    show_notices(state);

    const auto& hardware = app_.controller_capability.check();
    const bool can_ask = hardware && hardware->available && !trust.missing_configuration && trust.loaded;
    recover_->setVisible(can_ask && state == State::Revoked);
    recover_->set_busy(trust.recovering);
    request_->setVisible(can_ask &&
                         (state == State::None || state == State::Rejected || state == State::Expired));
    request_->say(state == State::None ? kRequest : kRequestAgain);
    request_->set_busy(trust.requesting);

    const bool pending = state == State::Pending;
    approval_->setVisible((pending || state == State::Approved) && !trust.missing_configuration &&
                          app_.trust_center.can_approve_here());
    approval_title_->say(pending ? kEnterCodeToApprove : kEnterCodeToIssue);
    approve_->say(pending ? kApprove : kIssueAgain);
    approve_->set_busy(trust.approving);
    reject_->setVisible(pending);
    reject_->set_ready(!trust.approving);
    const bool answered = !code_->isEnabled() && !trust.approving;
    code_->setEnabled(!trust.approving);
    if (answered) show_answer();
}

void DeviceGrantPanel::show_answer() {
    if (app_.trust_center.state().action_error) code_->setFocus();
    bring_into_sight(app_.trust_center.state().action_error ? action_error_ : approval_status_);
}

void DeviceGrantPanel::show_details(State state) {
    const auto& grant = app_.trust_center.state().grant;
    std::array<std::optional<Words>, 6> values;
    if (grant && state != State::Governance) {
        if (grant->device_label) values[0] = Words(QString::fromStdString(*grant->device_label));
        values[1] = shown(grant->created_at);
        if (state == State::Pending) values[2] = shown(grant->expires_at);
        values[3] = shown(grant->approved_at);
        if (state == State::Active) {
            values[4] = shown(grant->granted_at);
            values[5] = shown(grant->not_after).value_or(Words(kSeePortal));
        }
    }
    for (std::size_t i = 0; i < details_.size(); ++i) {
        details_[i].row->setVisible(values[i].has_value());
        details_[i].value->say(values[i].value_or(Words()));
    }
}

void DeviceGrantPanel::show_notices(State state) {
    const TrustCenter& trust_center = app_.trust_center;
    const TrustCenterState& trust = trust_center.state();
    load_error_->say(trust.load_error ? Words(kLoadFailed, {grant_error_text(*trust.load_error).now()})
                                      : Words());
    not_configured_->say(trust.missing_configuration ? Words(kNotConfigured) : Words());

    Words who_approves;
    if (!trust.missing_configuration && (state == State::Pending || state == State::Approved)) {
        if (trust.tenant_admin_required)
            who_approves = kAdminApproves;
        else if (state == State::Pending && !trust_center.can_approve_here())
            who_approves = kOwnerApproves;
    }
    who_approves_->say(who_approves);

    const bool said_already = trust.missing_configuration && trust.action_error &&
                              (trust.action_error->code == "missing_configuration" ||
                               trust.action_error->reason == "missing_configuration");
    action_error_->say(trust.action_error && !said_already ? grant_error_text(*trust.action_error) : Words());
    approval_status_->say(approval_status_text(trust.approval_status.value_or("")));
}

}  // namespace quillomar::app

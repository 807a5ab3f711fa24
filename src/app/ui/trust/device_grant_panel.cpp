#include "app/ui/trust/device_grant_panel.h"

#include "app/core/account/user_profile.h"
#include "app/core/common/six_digits.h"
#include "app/ui/controls/containers.h"
#include "app/ui/controls/layout.h"
#include "app/ui/controls/scroll_page.h"

namespace quillomar::app {
namespace {

using State = DeviceGrantState;

constexpr Text kPermission{u"Remote-control permission", u"设备授权 · 远控权限", u"裝置授權 · 遠端控制權限"};
constexpr Text kRefresh{u"Refresh", u"刷新状态", u"重新整理狀態"};
constexpr Text kRefreshing{u"Refreshing", u"刷新中", u"重新整理中"};
constexpr Text kGovernanceNote{
    u"Governance controllers — scope and revocation — are managed by the account owner in the portal and by the signing service; they do not use the device-authorization quota.",
    u"治理控制端的授权范围与撤销由账号所有者在门户及密钥机仪式中管理，与设备授权配额无关。",
    u"治理控制端的授權範圍與撤銷由帳號擁有者在入口網站及簽發服務中管理，與裝置授權配額無關。"};

constexpr Text kDeviceLabel{u"Device name", u"设备名", u"裝置名稱"};
constexpr Text kCreatedAt{u"Requested", u"申请时间", u"申請時間"};
constexpr Text kExpiresAt{u"Request expires", u"申请有效期至", u"申請有效期至"};
constexpr Text kApprovedAt{u"Approved", u"批准时间", u"核准時間"};
constexpr Text kGrantedAt{u"In force since", u"生效时间", u"生效時間"};
constexpr Text kNotAfter{u"Valid until", u"授权有效期至", u"授權有效期至"};
constexpr Text kSeePortal{u"See the Device grants page of the portal", u"以门户「设备授权」页显示为准",
                          u"以入口網站「裝置授權」頁顯示為準"};

constexpr Text kLoadFailed{u"The state of the permission could not be read. %1", u"授权状态读取失败：%1",
                           u"授權狀態讀取失敗：%1"};
constexpr Text kNotConfigured{
    u"Device permissions are not enabled yet. Once the account service can issue them, request or approve yours here. If in doubt, ask your administrator.",
    u"设备授权尚未启用，请稍后再试。服务端尚未配置签发通道，启用后再回到此处申请或批准；如有疑问请联系管理员。",
    u"裝置授權尚未啟用，請稍後再試。伺服器尚未設定簽發通道，啟用後再回到此處申請或核准；如有疑問請聯絡管理員。"};
constexpr Text kNewKey{u"Create a new key and request again", u"生成新密钥并重新申请",
                       u"產生新金鑰並重新申請"};
constexpr Text kRequest{u"Request permission", u"申请远控权限", u"申請遠端控制權限"};
constexpr Text kRequestAgain{u"Request again", u"重新申请", u"重新申請"};

constexpr Text kEnterCodeToApprove{u"Enter the account's verification code to approve this device",
                                   u"输入账号动态码以批准本设备", u"輸入帳號的驗證碼以核准本裝置"};
constexpr Text kEnterCodeToIssue{u"Enter the account's verification code to have the permission issued",
                                 u"输入账号动态码以重试签发", u"輸入帳號的驗證碼以重試簽發"};
constexpr Text kWhichCode{u"Your authenticator app shows it for the account you are signed in with.",
                          u"使用登录账号绑定的动态码（账号 TOTP），不是密钥机操作员码。",
                          u"驗證器 App 會顯示登入帳號的驗證碼。"};
constexpr Text kCode{u"Verification code (6 digits)", u"账号动态码（6 位）", u"驗證碼（6 位數）"};
constexpr Text kApprove{u"Approve", u"批准", u"核准"};
constexpr Text kIssueAgain{u"Try again", u"重试签发", u"重試簽發"};
constexpr Text kReject{u"Reject", u"拒绝", u"拒絕"};
constexpr Text kAdminApproves{
    u"An account owner or admin has to approve this in the portal. The account you are signed in with can neither approve nor reject it.",
    u"需要账号所有者或管理员在门户批准。当前登录账号无权批准或拒绝设备授权。",
    u"需要帳號擁有者或管理員在入口網站核准。目前登入的帳號無權核准或拒絕裝置授權。"};
constexpr Text kOwnerApproves{
    u"The account owner approves this on the Device grants page of the portal, with the account's verification code. To approve it here, set up an authenticator for the account you are signed in with.",
    u"等待账号所有者在门户「设备授权」页用账号动态码批准。如需在本机批准，请先为登录账号绑定动态码。",
    u"等待帳號擁有者在入口網站「裝置授權」頁以帳號的驗證碼核准。如需在本機核准，請先為登入帳號設定驗證器。"};
constexpr Text kHowToRevoke{u"To revoke this permission, use the Device grants page of the portal.",
                            u"如需撤销本设备授权，请在门户「设备授权」页操作。",
                            u"如需撤銷本裝置授權，請在入口網站「裝置授權」頁操作。"};

std::optional<LocalizedText> shown(const std::optional<base::UtcTime>& time) {
    if (!time) return std::nullopt;
    return LocalizedText(format_local_date_time_minutes(*time));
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
      approval_notice_(new NoticeBox("trust-who-approves", "info-circle", Tone::Caution)),
      how_to_revoke_(new Label("trust-how-to-revoke", kHowToRevoke, kSmall, &AppPalette::label_secondary)),
      action_error_(new NoticeBox("trust-action-error", "exclamation-triangle", Tone::Negative)),
      approval_status_(new NoticeBox("trust-approval-status", "check2", Tone::Positive)) {
    header_->setSpacing(8);
    header_->addLayout(row({new Label(kPermission, kTitle), 10, pill_, kStretch}), 1);
    header_->addWidget(refresh_);
    setLayout(column(
        {new Card(column({header_,         8,  description_,     12, governance_note_, 8,  make_details(), 12,
                          load_error_,     12, not_configured_,  16, recover_,         16, request_,       0,
                          approval_,       12, approval_notice_, 12, how_to_revoke_,   12, action_error_,  12,
                          approval_status_}))}));

    TrustCenter& trust = app.trust_center;
    connect(refresh_, &MacButton::clicked, &trust, &TrustCenter::open);
    connect(recover_, &MacButton::clicked, &trust, &TrustCenter::recover_revoked_key);
    connect(request_, &MacButton::clicked, &trust, &TrustCenter::request_grant_from_page);
    connect(approve_, &MacButton::clicked, this, [this] { decide(GrantDecision::Approve); });
    connect(reject_, &MacButton::clicked, this, [this] { decide(GrantDecision::Reject); });
    connect(code_, &QLineEdit::returnPressed, this, [this] { decide(GrantDecision::Approve); });
    accept_only_six_digits(code_);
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
    return make_widget(rows, "trust-grant-details");
}

QWidget* DeviceGrantPanel::make_approval() {
    constexpr int kMaxWidth = 400;
    auto* const code = new FormFieldFrame(code_, kCode);
    code->setMaximumWidth(kMaxWidth);
    return make_widget(column({new Divider, 16, approval_title_, 4,
                               new Label(kWhichCode, kSmall, &AppPalette::label_secondary), 12, code, 12,
                               row({approve_, 8, reject_, kStretch})}),
                       "trust-approval");
}

void DeviceGrantPanel::resizeEvent(QResizeEvent*) {
    constexpr int kOneRow = 360;
    header_->setDirection(width() < kOneRow ? QBoxLayout::TopToBottom : QBoxLayout::LeftToRight);
}

void DeviceGrantPanel::decide(GrantDecision decision) {
    const bool complete = is_six_digits(code_->text());
    code_->set_error(complete ? LocalizedText() : kEnterSixDigits);
    if (complete && app_.trust_center.approve_from_page(decision, code_->text()))
        code_->clear();
    else
        code_->setFocus();
}

void DeviceGrantPanel::refresh() {
    const TrustCenterState& trust = app_.trust_center.state();
    const State state = app_.trust_center.panel_grant_state();
    const auto status = grant_status_view(state, trust.grant, trust.scope,
                                          is_account_admin(app_.account.profile()), base::utc_now());
    // Until the account service has answered, the device may have a permission.
    const bool is_known = trust.loaded || state != State::None;
    pill_->show_state(status.pill, status.tone);
    pill_->setVisible(is_known);
    description_->set_text(is_known ? status.description : LocalizedText());
    refresh_->set_text(trust.loading ? kRefreshing : kRefresh);
    refresh_->set_busy(trust.loading);
    governance_note_->setVisible(state == State::Governance);
    how_to_revoke_->setVisible(state == State::Active);
    show_details(state);
    show_notices(state);

    const auto& hardware = app_.controller_capability.check();
    const bool can_ask = hardware && hardware->available && !trust.missing_configuration && trust.loaded;
    recover_->setVisible(can_ask && (state == State::Revoked || state == State::AnotherAccount));
    recover_->set_busy(trust.recovering);
    request_->setVisible(can_ask &&
                         (state == State::None || state == State::Rejected || state == State::Expired));
    request_->set_text(state == State::None ? kRequest : kRequestAgain);
    request_->set_busy(trust.requesting);

    const bool pending = state == State::Pending;
    approval_->setVisible((pending || state == State::Approved) && !trust.missing_configuration &&
                          app_.trust_center.can_approve_here());
    approval_title_->set_text(pending ? kEnterCodeToApprove : kEnterCodeToIssue);
    approve_->set_text(pending ? kApprove : kIssueAgain);
    approve_->set_busy(trust.approving);
    reject_->setVisible(pending);
    reject_->set_ready(!trust.approving);
    const bool answered = !code_->isEnabled() && !trust.approving;
    code_->setEnabled(!trust.approving);
    if (answered) show_answer();
}

void DeviceGrantPanel::show_answer() {
    if (app_.trust_center.state().action_error) code_->setFocus();
    ensure_visible(app_.trust_center.state().action_error ? action_error_ : approval_status_);
}

void DeviceGrantPanel::show_details(State state) {
    const auto& grant = app_.trust_center.state().grant;
    std::array<std::optional<LocalizedText>, 6> values;
    if (grant && state != State::Governance) {
        if (grant->device_label) values[0] = LocalizedText(QString::fromStdString(*grant->device_label));
        values[1] = shown(grant->created_at);
        if (state == State::Pending) values[2] = shown(grant->expires_at);
        values[3] = shown(grant->approved_at);
        if (state == State::Active) {
            values[4] = shown(grant->granted_at);
            values[5] = shown(grant->not_after).value_or(LocalizedText(kSeePortal));
        }
    }
    for (std::size_t i = 0; i < details_.size(); ++i) {
        details_[i].row->setVisible(values[i].has_value());
        details_[i].value->set_text(values[i].value_or(LocalizedText()));
    }
}

void DeviceGrantPanel::show_notices(State state) {
    const TrustCenter& trust_center = app_.trust_center;
    const TrustCenterState& trust = trust_center.state();
    load_error_->set_text(trust.load_error
                              ? LocalizedText(kLoadFailed, {grant_error_text(*trust.load_error).to_string()})
                              : LocalizedText());
    not_configured_->set_text(trust.missing_configuration ? LocalizedText(kNotConfigured) : LocalizedText());

    LocalizedText approval_notice;
    if (!trust.missing_configuration && (state == State::Pending || state == State::Approved)) {
        if (trust.tenant_admin_required)
            approval_notice = kAdminApproves;
        else if (state == State::Pending && !trust_center.can_approve_here())
            approval_notice = kOwnerApproves;
    }
    approval_notice_->set_text(approval_notice);

    const auto is_about = [&](std::string_view code) {
        return trust.action_error && (trust.action_error->code == code || trust.action_error->reason == code);
    };
    const bool already_shown = (trust.missing_configuration && is_about("missing_configuration")) ||
                               (state == State::AnotherAccount && is_about("account_mismatch"));
    action_error_->set_text(trust.action_error && !already_shown ? grant_error_text(*trust.action_error)
                                                                 : LocalizedText());
    approval_status_->set_text(approval_status_text(trust.approval_status.value_or("")));
}

}  // namespace quillomar::app

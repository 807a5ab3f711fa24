#include "app/ui/trust/trust_center_page.h"

#include "app/core/account/key_storage_texts.h"
#include "app/ui/controls/bars.h"
#include "app/ui/controls/containers.h"
#include "app/ui/controls/layout.h"
#include "app/ui/controls/scroll_page.h"

namespace quillomar::app {
namespace {

constexpr Text kTrustCenter{u"Trust Center", u"信任中心", u"信任中心"};
constexpr Text kIntroduction{
    u"The controller key is generated on this device and unsealed in memory only to sign. Once it exists you can request remote-control permission: the public key and proof of possession are submitted, and the account owner approves with the account's verification code.",
    u"控制端密钥在本机生成，使用时在本机内存中解封签名。生成后可申请远控权限：提交公开密钥与持有证明，由账号所有者用账号动态码批准。",
    u"控制端金鑰在本機產生，使用時在本機記憶體中解封簽章。產生後可申請遠端控制權限：提交公開金鑰與持有證明，由帳號擁有者以帳號的驗證碼核准。"};
constexpr Text kFirst{u"01"};
constexpr Text kRegister{u"Make this device a controller", u"注册本设备为控制端", u"將本裝置註冊為控制端"};
constexpr Text kGenerate{u"Create controller key", u"生成控制端密钥", u"產生控制端金鑰"};

constexpr Text kStorageUnavailable{u"No key was created: its storage is not available",
                                   u"无法生成密钥 —— 安全存储不可用", u"無法產生金鑰 —— 安全儲存無法使用"};
constexpr Text kSubmitFailed{u"No controller key was created", u"控制端提交失败", u"控制端提交失敗"};
constexpr Text kAccountUnreadable{u"No key was created: your account could not be read. Try again.",
                                  u"未生成密钥：无法读取你的账号信息。请重试。",
                                  u"未產生金鑰：無法讀取你的帳號資訊。請重試。"};

constexpr int kMaxWidth = 720;

}  // namespace

TrustCenterPage::TrustCenterPage(App& app)
    : app_(app),
      hardware_warning_(new NoticeBox("trust-hardware-warning", "exclamation-triangle", Tone::Caution)),
      generate_(new MacButton("trust-generate-key", kGenerate, MacButtonVariant::Accent,
                              MacButtonSize::Prominent, "key")),
      key_(new ControllerKeyCard),
      grant_(new DeviceGrantPanel(app)),
      failure_title_(new Label("trust-generate-error", {}, kStrong, &AppPalette::danger)),
      failure_message_(new CopyableText("trust-generate-error-message")),
      failure_advice_(new Label("trust-generate-advice", {}, kSmall, &AppPalette::label_secondary)),
      failure_(
          make_widget(column({new Divider, 12, failure_title_, 4, failure_message_, 4, failure_advice_}))) {
    auto* const bar = new TopBar("trust", kTrustCenter);
    auto* const how_keys_are_kept =
        new NoticeBox("trust-how-keys-are-kept", "info-circle", Tone::Accent, key_storage_texts().protection);
    auto* const registration = new Card(column(
        {row({new Label(kFirst, kMono, &AppPalette::accent), 8, new Label(kRegister, kTitle), kStretch}), 12,
         how_keys_are_kept, 12, hardware_warning_, 16, generate_, 8, key_, 16, failure_}));
    setLayout(column(
        {bar, stretched(new ScrollPage(column({new Label(kIntroduction, kBody, &AppPalette::label_secondary),
                                               16, registration, 14, grant_, kStretch}),
                                       kMaxWidth))}));

    connect(bar, &TopBar::back, this, [this] { app_.navigator.leave(Page::TrustCenter); });
    connect(generate_, &MacButton::clicked, &app.trust_center, &TrustCenter::generate_from_page);
    connect(&app.trust_center, &TrustCenter::changed, this, &TrustCenterPage::refresh);
    connect(&app.controller_capability, &ControllerCapabilityStore::changed, this, &TrustCenterPage::refresh);
    app.trust_center.open();
    refresh();
}

void TrustCenterPage::refresh() {
    const TrustCenterState& trust = app_.trust_center.state();
    const auto& hardware = app_.controller_capability.check();
    const bool unavailable = hardware && !hardware->available;
    const bool has_key = trust.controller_key.has_value();

    hardware_warning_->set_text(unavailable ? controller_hardware_reason_text(hardware->reason)
                                            : LocalizedText());
    generate_->setVisible(!has_key && !unavailable);
    generate_->set_busy(trust.generating || !hardware || !trust.key_known);
    key_->setVisible(has_key);
    if (has_key) key_->show_key(*trust.controller_key);
    grant_->setVisible(has_key);
    show_generate_error();
}

void TrustCenterPage::show_generate_error() {
    const auto& error = app_.trust_center.state().generate_error;
    const bool no_hardware = error && error->code == "controller_hardware_unavailable";
    if (no_hardware)
        hardware_warning_->set_text(controller_hardware_reason_text(error->field.value_or("check_failed")));
    failure_->setVisible(error && !no_hardware);
    if (!error || no_hardware) return;
    const bool no_profile = error->code == kNoProfile;
    failure_title_->set_text(no_profile                             ? kAccountUnreadable
                             : error->code == "backend_unavailable" ? kStorageUnavailable
                                                                    : kSubmitFailed);
    failure_advice_->set_text(no_profile ? LocalizedText() : key_storage_texts().after_failure);
    failure_message_->setHidden(no_profile);
    failure_message_->set_text(QString::fromStdString(error->message.empty() ? error->code : error->message));
}

}  // namespace quillomar::app

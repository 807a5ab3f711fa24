#include "app/ui/trust/trust_center_page.h"

#include "app/ui/controls/bars.h"
#include "app/ui/controls/containers.h"
#include "app/ui/controls/layout.h"
#include "app/ui/controls/scroll_page.h"

namespace quillomar::app {
namespace {

constexpr Text kTrustCenter{u"Trust Center", u"信任中心", u"信任中心"};
constexpr Text kIntroduction{
    u"The controller key is generated on this device, sealed by this device's security hardware and unsealed in memory only to sign. Once it exists you can request remote-control permission: the public key and proof of possession are submitted, and the account owner approves with the account's one-time code.",
    u"控制端密钥在本机生成,由本机安全硬件加密封存,使用时在本机内存中解封签名。生成后可申请远控权限:提交公开密钥与持有证明,由账号所有者用账号动态码批准。",
    u"控制端金鑰在本機產生,由本機安全硬體加密封存,使用時在本機記憶體中解封簽章。產生後可申請遠端控制權限:提交公開金鑰與持有證明,由帳號擁有者以帳號動態碼核准。"};
constexpr Text kFirst{u"01"};
constexpr Text kRegister{u"注册本设备为控制端"};
constexpr Text kHowKeysAreKept{
    u"The controller key is sealed by this device's security hardware and unsealed in memory only to sign. On a device without usable security hardware, release builds do not create a controller key and never fall back to a software key.",
    u"控制端密钥由本机安全硬件加密封存,使用时在本机内存中解封签名。本机没有可用的安全硬件时,正式版不会生成控制端密钥,也不会改用软件密钥。",
    u"控制端金鑰由本機安全硬體加密封存,使用時在本機記憶體中解封簽章。本機沒有可用的安全硬體時,正式版不會產生控制端金鑰,也不會改用軟體金鑰。"};
constexpr Text kGenerate{u"生成控制端密钥"};

constexpr Text kStorageUnavailable{u"无法生成密钥 —— 安全存储不可用"};
constexpr Text kSubmitFailed{u"控制端提交失败"};
constexpr Text kNoSoftwareKey{u"系统不会回退到不安全的软密钥。请启用设备安全能力后重试。"};

constexpr int kWidest = 720;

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
      failure_(box(column({new Divider, 12, failure_title_, 4, failure_message_, 4,
                           new Label(kNoSoftwareKey, kSmall, &AppPalette::label_secondary)}))) {
    auto* const bar = new TopBar("trust", kTrustCenter);
    auto* const how_keys_are_kept =
        new NoticeBox("trust-how-keys-are-kept", "shield-check", Tone::Accent, kHowKeysAreKept);
    auto* const registration = new Card(column(
        {row({new Label(kFirst, kMono, &AppPalette::accent), 8, new Label(kRegister, kTitle), kStretch}), 12,
         how_keys_are_kept, 12, hardware_warning_, 16, generate_, 8, key_, 16, failure_}));
    setLayout(column(
        {bar, stretched(new ScrollPage(column({new Label(kIntroduction, kBody, &AppPalette::label_secondary),
                                               16, registration, 14, grant_, kStretch}),
                                       kWidest))}));

    connect(bar, &TopBar::back, this, [this] { app_.stage.leave(Page::TrustCenter); });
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

    hardware_warning_->say(unavailable ? controller_hardware_reason_text(hardware->reason) : Words());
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
        hardware_warning_->say(controller_hardware_reason_text(error->field.value_or("check_failed")));
    failure_->setVisible(error && !no_hardware);
    if (!error || no_hardware) return;
    failure_title_->say(error->code == "backend_unavailable" ? kStorageUnavailable : kSubmitFailed);
    failure_message_->set_text(QString::fromStdString(error->message.empty() ? error->code : error->message));
}

}  // namespace quillomar::app

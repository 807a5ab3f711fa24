#include "app/ui/sign_in/recovery_codes_step.h"

#include "app/ui/controls/layout.h"
#include "app/ui/sign_in/value_block.h"

namespace quillomar::app {
namespace {

constexpr Text kTitleText{u"Save your recovery codes", u"请保存恢复码", u"請保存復原碼"};
constexpr Text kBodyText{
    u"Your passkey is enrolled and password sign-in is now off. These one-time recovery codes are shown once only — if your passkey is ever unavailable, they are the only way back into the account. Write them down, then type one back below to finish signing in.",
    u"你的通行密钥已注册，密码登录现已停用。这些一次性恢复码只显示这一次；如果通行密钥无法使用，它们是找回账号的唯一途径。请把它们记下来，然后在下方输入其中一个以完成登录。",
    u"你的通行密鑰已註冊，密碼登入現已停用。這些一次性復原碼只顯示這一次；如果通行密鑰無法使用，它們是找回帳號的唯一途徑。請把它們記下來，然後在下方輸入其中一個以完成登入。"};
constexpr Text kRescueText{
    u"Your passkey is enrolled, but this sign-in cannot be completed here. Save the codes above — they will not be shown again — then sign in with your passkey.",
    u"你的通行密钥已注册，但无法在此完成本次登录。请保存恢复码（不会再次显示），然后用通行密钥登录。",
    u"你的通行密鑰已註冊，但無法在此完成本次登入。請保存復原碼（不會再次顯示），然後用通行密鑰登入。"};
constexpr Text kNotStored{
    u"These codes could not be saved securely on this device (%1), so the copy on this screen is the only one. Write them down now.",
    u"这些恢复码无法安全地保存在本机（%1），屏幕上的这份是唯一的一份，请立即记下来。",
    u"這些復原碼無法安全地保存在本機（%1），螢幕上的這份是唯一的一份，請立即記下來。"};
constexpr Text kCodes{u"Recovery codes", u"恢复码", u"復原碼"};
constexpr Text kCopyAll{u"Copy all codes", u"复制全部恢复码", u"複製全部復原碼"};
constexpr Text kMissing{
    u"The server returned no recovery codes. Generate a new set from the portal after signing in.",
    u"服务器未返回恢复码。请在登录后到门户重新生成一组。",
    u"伺服器未傳回復原碼。請在登入後到入口網站重新產生一組。"};

constexpr Text kTypeOne{u"Type any one of the codes above", u"请输入上面任意一个恢复码",
                        u"請輸入上面任一個復原碼"};
constexpr Text kExample{u"For example ABCD-EFGH-JKLM. The code is checked, not used up — all ten stay valid.",
                        u"例如 ABCD-EFGH-JKLM。此处只核对、不消耗恢复码，十个恢复码都仍然有效。",
                        u"例如 ABCD-EFGH-JKLM。此處只核對、不消耗復原碼，十個復原碼都仍然有效。"};
constexpr Text kConfirm{u"Confirm and continue", u"确认并进入", u"確認並進入"};
constexpr Text kLater{u"Finish this later", u"稍后完成", u"稍後完成"};

constexpr Text kSaved{u"I have saved them — back to sign-in", u"已保存，返回登录", u"已保存，返回登入"};
constexpr Text kStale{
    u"This device has kept a copy of these codes for over a week. If you have recorded them elsewhere, you can delete it.",
    u"本机保存这些恢复码的副本已超过一周。如果你已在别处记录，可以将其删除。",
    u"本機保存這些復原碼的副本已超過一週。如果你已在別處記錄，可以將其刪除。"};
constexpr Text kDelete{u"Delete the copy on this device", u"删除本机副本", u"刪除本機副本"};

constexpr Text kCleanupFailed{
    u"The copy of these codes kept on this device could not be deleted. It is still at: %1 — delete that file yourself once you have recorded the codes.",
    u"本机上这些恢复码的副本无法删除，仍位于：%1。记下恢复码后，请自行删除该文件。",
    u"本機上這些復原碼的副本無法刪除，仍位於：%1。記下復原碼後，請自行刪除該檔案。"};
constexpr Text kTryDeleting{u"Try deleting it again", u"重试删除", u"重試刪除"};
constexpr Text kContinueAnyway{u"Continue anyway", u"我已知晓，继续", u"我已知曉，繼續"};

}  // namespace

RecoveryCodesStep::RecoveryCodesStep(RecoveryCodes& codes, SignIn& sign_in, Navigator& navigator)
    : codes_(codes),
      sign_in_(sign_in),
      body_(new Label("login-recovery-codes-body")),
      not_stored_(new Label("login-recovery-codes-not-stored", {}, kBody, &AppPalette::danger)),
      values_(new ValueBlock("login-recovery-codes", kCodes, navigator)),
      copy_(button("login-recovery-codes-copy-button", kCopyAll, MacButtonVariant::Secondary,
                   [this] { values_->copy(); })),
      missing_(new Label("login-recovery-codes-missing", kMissing, kBody, &AppPalette::danger)),
      code_(new MacTextField("recovery-code-field", {}, kMono)),
      cleanup_text_(new Label("login-recovery-codes-cleanup-failed", {}, kBody, &AppPalette::danger)),
      confirm_(confirm_block()),
      rescue_(rescue_block()),
      cleanup_(cleanup_block()) {
    setLayout(
        column({new Label("login-recovery-codes-title", kTitleText, kTitle), 8, body_, 8, not_stored_, 12,
                values_, 8, row({stretched(copy_)}), 12, missing_, 16, confirm_, 16, rescue_, 16, cleanup_}));
    connect(code_, &QLineEdit::returnPressed, this, &RecoveryCodesStep::confirm);
    connect(&codes, &RecoveryCodes::clear_code_requested, code_, &QLineEdit::clear);
    connect(&codes, &RecoveryCodes::changed, this, &RecoveryCodesStep::refresh);
    connect(&sign_in, &SignIn::changed, this, &RecoveryCodesStep::refresh);
    refresh();
}

MacButton* RecoveryCodesStep::button(const char* name, const Text& text, MacButtonVariant variant,
                                     const std::function<void()>& press) {
    auto* const made = new MacButton(name, text, variant, MacButtonSize::Prominent);
    connect(made, &MacButton::clicked, this, press);
    buttons_.push_back(made);
    return made;
}

QWidget* RecoveryCodesStep::confirm_block() {
    auto* const go_on = button("login-recovery-codes-continue-button", kConfirm, MacButtonVariant::Accent,
                               [this] { confirm(); });
    auto* const later = button("login-recovery-codes-later-button", kLater, MacButtonVariant::Plain,
                               [this] { codes_.finish_later(); });
    code_->set_label(kTypeOne);
    return make_widget(
        column({new Label(kTypeOne, kSmall, &AppPalette::label_secondary), 4, code_, 4,
                new Label(kExample, kSmall, &AppPalette::label_secondary), 16, row({stretched(go_on)}), 12,
                new Label("login-recovery-codes-locked-note", kRecoveryCodesShownOnce, kSmall,
                          &AppPalette::label_secondary),
                4, row({stretched(later)})}));
}

QWidget* RecoveryCodesStep::rescue_block() {
    auto* const saved = button("login-recovery-codes-rescue-button", kSaved, MacButtonVariant::Accent,
                               [this] { codes_.delete_copy(); });
    auto* const remove = button("login-recovery-codes-delete-button", kDelete, MacButtonVariant::Secondary,
                                [this] { codes_.delete_copy(); });
    stale_ = make_widget(
        column({new Label("login-recovery-codes-stale", kStale, kSmall, &AppPalette::label_secondary), 8,
                row({stretched(remove)})}));
    return make_widget(column({row({stretched(saved)}), 16, stale_}));
}

QWidget* RecoveryCodesStep::cleanup_block() {
    auto* const again = button("login-recovery-codes-cleanup-retry-button", kTryDeleting,
                               MacButtonVariant::Accent, [this] { codes_.delete_copy(); });
    auto* const go_on = button("login-recovery-codes-cleanup-continue-button", kContinueAnyway,
                               MacButtonVariant::Secondary, [this] { codes_.continue_anyway(); });
    return make_widget(column({cleanup_text_, 16, row({stretched(again)}), 8, row({stretched(go_on)})}));
}

void RecoveryCodesStep::confirm() { codes_.acknowledge_recovery_codes(code_->text()); }

void RecoveryCodesStep::refresh() {
    const bool rescue = codes_.rescue_only(), cleanup = !codes_.cleanup_failed().isEmpty();
    const bool any = !codes_.codes().isEmpty();
    body_->set_text(rescue ? kRescueText : kBodyText);
    not_stored_->set_text(codes_.not_stored().isEmpty() ? LocalizedText()
                                                        : LocalizedText(kNotStored, {codes_.not_stored()}));
    values_->set_value(codes_.codes().join('\n'));
    values_->setVisible(any);
    copy_->setVisible(any);
    missing_->setVisible(!any);
    cleanup_text_->set_text({kCleanupFailed, {codes_.cleanup_failed()}});
    cleanup_->setVisible(cleanup);
    confirm_->setVisible(!cleanup && !rescue);
    rescue_->setVisible(!cleanup && rescue);
    stale_->setVisible(codes_.stale());
    for (MacButton* const each : buttons_) each->set_ready(!sign_in_.busy());
}

}  // namespace quillomar::app

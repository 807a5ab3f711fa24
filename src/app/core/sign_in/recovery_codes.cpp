#include "app/core/sign_in/recovery_codes.h"

#include <QTimer>

#include "app/core/account/account_session_manager.h"
#include "app/core/common/coroutine.h"
#include "app/core/common/json_members.h"
#include "app/core/sign_in/account_error_text.h"
#include "app/core/sign_in/login_log.h"
#include "app/core/sign_in/passkey_error.h"
#include "app/core/sign_in/pending_enrolment.h"
#include "base/clock.h"
#include "base/suspension.h"

namespace quillomar::app {
namespace {

using Kind = PasskeyError::Kind;

constexpr int kCleanupAttempts = 3;
constexpr std::chrono::milliseconds kCleanupPause{50};

constexpr Text kClockMoved{
    u"This device's clock has moved since these codes were saved, so the confirmation window cannot be checked. The codes themselves are still valid — save them, then sign in with your passkey.",
    u"保存这些恢复码之后，本机时钟发生了变动，无法核对确认时限。恢复码本身仍然有效，请保存它们，然后用通行密钥登录。",
    u"保存這些復原碼之後，本機時鐘有所變動，無法核對確認時限。復原碼本身仍然有效，請保存它們，然後用通行密鑰登入。"};
constexpr Text kUnreadable{
    u"A pending recovery-code record on this device could not be read, so it is not shown. Do not delete the app's data; try again, and if it persists sign in on the portal.",
    u"本机上待确认的恢复码记录无法读取，因此没有显示。请勿删除应用数据；请重试，如仍有问题，请在门户登录。",
    u"本機上待確認的復原碼記錄無法讀取，因此沒有顯示。請勿刪除應用程式資料；請重試，如仍有問題，請在入口網站登入。"};

std::expected<bridge::AccountSession, PasskeyError> read_acknowledged_session(
    const ApiResult<base::HttpReply>& reply) {
    auto body = read_passkey_reply(reply);
    if (!body) {
        if (body.error().kind == Kind::TokenExpired) body.error().kind = Kind::AckTokenExpired;
        return fail(body.error());
    }
    const auto json = base::parse_json(*body);
    const auto* const answer = json ? as<base::JsonValue::Object>(*json) : nullptr;
    const auto* const session = answer ? as<base::JsonValue::Object>(member(*answer, "session")) : nullptr;
    if (!session) return fail(PasskeyError{Kind::InvalidServerResponse, "ack_no_session"});
    const std::string access_token = text_member(*session, "access_token");
    const std::string refresh_token = text_member(*session, "refresh_token");
    if (access_token.empty() || refresh_token.empty())
        return fail(PasskeyError{Kind::InvalidServerResponse, "ack_bad_session"});
    return bridge::AccountSession{
        .base_url = {}, .access_token = access_token, .refresh_token = refresh_token};
}

/// Returns the time since the computer was started, in seconds. Includes the time that it was suspended.
double uptime() {
    const Duration running = base::monotonic_now().time_since_epoch() + base::time_suspended();
    return std::chrono::duration<double>(running).count();
}

}  // namespace

const Text kRecoveryCodesShownOnce{
    u"These codes are shown once. Finish this step — the app will bring you back here if you close it now.",
    u"恢复码只显示一次。请完成这一步；如果现在关闭，应用下次会带你回到这里。",
    u"復原碼只顯示一次。請完成這一步；如果現在關閉，應用程式下次會帶你回到這裡。"};

RecoveryCodes::RecoveryCodes(SignIn& sign_in, AccountSessionManager& account)
    : sign_in_(sign_in), account_(account) {
    show_pending_enrolment();
}

void RecoveryCodes::show_pending_enrolment() {
    const auto loaded = load_pending_enrolment();
    if (!loaded) {
        log_login("pending enrolment unreadable: {}", loaded.error());
        return sign_in_.show_error(kUnreadable);
    }
    if (!*loaded) return;
    const PendingPasskeyEnrolment& record = **loaded;
    const PendingEnrolmentState state = evaluate(record, base::utc_now(), uptime());
    set_codes(record.recovery_codes);
    if (state.fresh) ack_token_ = record.ack_token;
    rescue_only_ = !state.fresh || codes_.empty();
    stale_ = state.stale;
    sign_in_.enter(LoginStep::RecoveryCodes);
    if (state.fresh) return sign_in_.show_error({});
    sign_in_.show_instruction(state.clock_moved_back ? kClockMoved : sign_in_text::kWindowExpired);
}

void RecoveryCodes::store_and_show_codes(const std::optional<std::string>& ack_token,
                                         const std::vector<std::string>& codes) {
    not_stored_.clear();
    if (!codes.empty()) {
        const auto saved = save_pending_enrolment({.api_base_url = account_.service.origin,
                                                   .ack_token = ack_token.value_or(""),
                                                   .recovery_codes = codes,
                                                   .created_at = base::utc_now(),
                                                   .uptime_at_save = uptime()});
        if (!saved) {
            log_login("codes not stored: {}", saved.error());
            not_stored_ = QString::fromStdString(saved.error());
        }
    }
    sign_in_.drop_passkey_setup_token();
    set_codes(codes);
    ack_token_ = ack_token;
    rescue_only_ = !ack_token || codes.empty();
    stale_ = false;
    sign_in_.show_error({});
    sign_in_.enter(LoginStep::RecoveryCodes);
    Q_EMIT clear_code_requested();
    Q_EMIT changed();
}

void RecoveryCodes::set_codes(const std::vector<std::string>& codes) {
    codes_.clear();
    for (const std::string& code : codes) codes_.append(QString::fromStdString(code));
}

QFuture<void> RecoveryCodes::acknowledge_recovery_codes(QString code) {
    code = code.trimmed();
    if (sign_in_.busy()) co_return;
    if (!ack_token_ || code.isEmpty()) {
        show_ack_error({.kind = ack_token_ ? Kind::RecoveryCodeInvalid : Kind::AckTokenExpired});
        co_return;
    }
    co_await sign_in_.begin_attempt();
    const ServiceRequest request{.method = "POST",
                                 .path = "/api/auth/recovery-codes/acknowledge",
                                 .body = sign_in_.with_client({{"recovery_code", code.toStdString()}}),
                                 .token = *ack_token_};
    const auto reply = co_await account_.service.send(request);
    const auto session = read_acknowledged_session(reply);
    if (session) {
        pending_session_ = co_await sign_in_.with_profile(*session);
        co_await delete_copy_and_continue();
    } else {
        log_login("recovery ack failed: {}", session.error().detail);
        show_ack_error(session.error());
    }
    sign_in_.end_attempt();
}

void RecoveryCodes::show_ack_error(const PasskeyError& error) {
    if (error.kind == Kind::ClientVersionUnsupported) return sign_in_.show_client_version_unsupported();
    if (error.kind == Kind::RecoveryCodeInvalid) Q_EMIT clear_code_requested();
    if (error.kind == Kind::AckTokenExpired) {
        ack_token_.reset();
        rescue_only_ = true;
        Q_EMIT changed();
    }
    sign_in_.show_error(enrolment_error_text(error));
}

void RecoveryCodes::finish_later() {
    sign_in_.enter(LoginStep::Password);
    sign_in_.show_instruction(kRecoveryCodesShownOnce);
}

QFuture<void> RecoveryCodes::delete_copy() {
    if (sign_in_.busy()) co_return;
    co_await sign_in_.begin_attempt();
    co_await delete_copy_and_continue();
    sign_in_.end_attempt();
}

QFuture<void> RecoveryCodes::continue_anyway() {
    if (sign_in_.busy()) co_return;
    co_await sign_in_.begin_attempt();
    co_await continue_sign_in();
    sign_in_.end_attempt();
}

QFuture<void> RecoveryCodes::delete_copy_and_continue() {
    auto cleared = clear_pending_enrolment();
    for (int attempt = 1; !cleared && attempt < kCleanupAttempts; ++attempt) {
        QTimer pause;
        pause.start(kCleanupPause);
        co_await QtFuture::connect(&pause, &QTimer::timeout);
        cleared = clear_pending_enrolment();
    }
    if (!cleared) {
        log_login("recovery-code file NOT removed: {}", cleared.error());
        cleanup_failed_ = QString::fromStdString(pending_enrolment_file().string());
        Q_EMIT changed();
        co_return;
    }
    co_await continue_sign_in();
}

QFuture<void> RecoveryCodes::continue_sign_in() {
    cleanup_failed_.clear();
    const auto session = std::exchange(pending_session_, std::nullopt);
    if (session) {
        co_await sign_in_.apply_signed_in_session(*session);
        co_return;
    }
    codes_.clear();
    ack_token_.reset();
    rescue_only_ = false;
    Q_EMIT clear_code_requested();
    Q_EMIT changed();
    sign_in_.enter(LoginStep::Password);
    sign_in_.show_instruction(sign_in_text::kAttemptExpired);
}

}  // namespace quillomar::app

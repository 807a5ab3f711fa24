#include "app/core/session/clipboard_sync.h"

#include "app/core/common/coroutine.h"
#include "app/core/common/future_timeout.h"
#include "app/core/common/system_clipboard.h"
#include "client/bridge/calls.h"

namespace quillomar::app {
namespace {

constexpr std::chrono::milliseconds kCheck{600};
constexpr std::chrono::seconds kSendLimit{3};
constexpr std::size_t kMaxBytes = 262'144;

constexpr Text kTooLarge{u"Copied text is over 256 KB and was not sent to the remote computer.",
                         u"复制的文本超过 256 KB，未发送到远程电脑。",
                         u"複製的文字超過 256 KB，未傳送到遠端電腦。"};
constexpr Text kRemoteTooLarge{
    u"Text copied on the remote computer is over 256 KB and was not sent to this device.",
    u"在远程电脑上复制的文本超过 256 KB，未发送到本机。",
    u"在遠端電腦上複製的文字超過 256 KB，未傳送到本機。"};
constexpr Text kPeerTooOld{
    u"Copied text is too long for the remote computer. Update Quillomar there to sync long text.",
    u"复制的文本对远程电脑来说过长。请更新远程电脑上的 Quillomar，以同步长文本。",
    u"複製的文字對遠端電腦來說過長。請更新遠端電腦上的 Quillomar，以同步長文字。"};
constexpr Text kHostCapsUnknown{
    u"Clipboard sync is paused: the remote computer has not confirmed which clipboard format it supports. It resumes by itself once it does. If it stays paused, reconnect or update Quillomar on the remote computer.",
    u"剪贴板同步已暂停：远程电脑尚未确认其支持的剪贴板格式。确认后会自动恢复。如果一直处于暂停状态，请重新连接，或更新远程电脑上的 Quillomar。",
    u"剪貼簿同步已暫停：遠端電腦尚未確認其支援的剪貼簿格式。確認後會自動恢復。如果一直處於暫停狀態，請重新連線，或更新遠端電腦上的 Quillomar。"};

}  // namespace

ClipboardSync::ClipboardSync(Library& library, Navigator& navigator, const LiveSession& session)
    : library_(library), navigator_(navigator), session_(session) {
    connect(&timer_, &QTimer::timeout, this, &ClipboardSync::check_local_clipboard);
    connect(&session, &LiveSession::user_returned, this, [this] {
        check_local_clipboard();
        // KDE on Wayland ignores texts that are copied while another program has the focus. The next check is
        // delayed, because KDE also needs a moment to pass on what the user has copied elsewhere.
        copy_again_ = true;
        if (timer_.isActive()) timer_.start();
    });
    connect(&session, &LiveSession::renewed, this, &ClipboardSync::reset);
    timer_.setInterval(kCheck);
}

/// Sends the local text again, because it may have been lost with the previous connection. A text from the
/// remote computer isn't sent back, because it could replace a newer one there.
void ClipboardSync::reset() {
    if (is_from_remote_) return;
    last_synced_text_.clear();
    handled_change_count_ = -1;
}

QFuture<void> ClipboardSync::check_local_clipboard() {
    if (checking_ || session_.is_away() || !system_clipboard()) co_return;
    const std::int64_t change = system_clipboard()->change_count();
    const bool copy_again = std::exchange(copy_again_, false);
    if (change == remote_change_count_) {
        if (copy_again && is_from_remote_) copy_remote_text(last_synced_text_);
        co_return;
    }
    if (change == handled_change_count_) co_return;
    const std::string text = system_clipboard()->text().value_or("");
    if (text.empty()) co_return;
    handled_change_count_ = change;
    if (text == last_notice_text_ || (is_from_remote_ && text == last_synced_text_)) co_return;
    if (text.size() > kMaxBytes) {
        last_notice_text_ = text;
        navigator_.show_notice(kTooLarge);
        co_return;
    }
    if (clipboard_has_secret()) co_return;
    checking_ = true;
    const std::int64_t session = session_.session();
    const auto sent = library_.ask<call::session_send_clipboard_text>(session, text);
    const auto answer = co_await with_timeout(kSendLimit, sent);
    checking_ = false;
    if (session_.is_ending()) co_return;
    if (answer && session == session_.session()) {
        handle_answer(answer->error, text);
    } else {
        handled_change_count_ = -1;
    }
}

/// Errors that aren't handled here are ignored. The next check sends the text again.
void ClipboardSync::handle_answer(const std::optional<bridge::ConnectErrorInfo>& error,
                                  const std::string& text) {
    if (!error) {
        last_synced_text_ = text;
        is_from_remote_ = false;
        return;
    }
    const bool is_too_large = error->code == "clipboard_too_large";
    if (is_too_large || error->code == "clipboard_peer_unsupported") {
        last_notice_text_ = text;
        if (session_.is_shown()) navigator_.show_notice(is_too_large ? kTooLarge : kPeerTooOld);
        return;
    }
    handled_change_count_ = -1;
    const bool is_paused = error->code == "clipboard_host_caps_unknown" && session_.is_shown();
    if (is_paused && !std::exchange(host_capabilities_notice_shown_, true))
        navigator_.show_notice(kHostCapsUnknown);
}

void ClipboardSync::apply_remote_clipboard_text(std::string text) {
    if (session_.is_ending() || !system_clipboard()) return;
    if (text.size() > kMaxBytes || (!is_from_remote_ && text == last_synced_text_)) return;
    if (!copy_remote_text(text)) return;
    last_synced_text_ = std::move(text);
    is_from_remote_ = true;
}

bool ClipboardSync::copy_remote_text(const std::string& text) {
    const std::int64_t before = system_clipboard()->change_count();
    if (!copy_text(QString::fromStdString(text))) return false;
    remote_change_count_ = before + 1;  // lower than the current one if the user copies something right now
    return true;
}

void ClipboardSync::show_remote_text_too_large() {
    if (session_.is_shown()) navigator_.show_notice(kRemoteTooLarge);
}

}  // namespace quillomar::app

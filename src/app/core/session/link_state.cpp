#include "app/core/session/link_state.h"

#include <fmt/format.h>

#include <regex>
#include <utility>

namespace quillomar::app {
namespace {

constexpr Text kConnecting{u"Connecting", u"正在连接", u"正在連線"};
constexpr Text kReconnecting{u"Reconnecting…", u"正在重新连接…", u"正在重新連線…"};
constexpr Text kConnected{u"Connected", u"已连接", u"已連線"};
constexpr Text kDisconnected{u"Disconnected", u"已断开", u"已中斷連線"};

constexpr Text kFrameError{u"Frame error: %1", u"画面错误：%1", u"畫面錯誤：%1"};
constexpr Text kOptionsFailed{u"Failed to apply video options", u"应用视频选项失败", u"套用視訊選項失敗"};
constexpr Text kOptionsFailedWhy{u"Failed to apply video options: %1", u"应用视频选项失败：%1",
                                 u"套用視訊選項失敗：%1"};

constexpr Text kScreenUnavailable{
    u"The remote computer's screen is locked, turned off or in standby, so no picture can be captured right now. Unlock or wake the screen on the remote computer; to control it while locked, install the lock-screen service.",
    u"远程电脑的屏幕已锁定、关闭或处于待机状态，目前无法获取画面。请在远程电脑上解锁或唤醒屏幕；如需在锁屏时控制，请安装锁屏服务。",
    u"遠端電腦的螢幕已鎖定、關閉或處於待機狀態，目前無法擷取畫面。請在遠端電腦上解鎖或喚醒螢幕；若要在鎖定時控制，請安裝鎖定畫面服務。"};
constexpr Text kScreenPermissionDenied{
    u"The remote computer has not granted screen recording permission, so no picture can be captured. On the remote computer, allow Quillomar in System Settings → Privacy & Security → Screen Recording, then reconnect.",
    u"远程电脑未授予屏幕录制权限，因此无法获取画面。请在远程电脑的「系统设置 → 隐私与安全性 → 屏幕录制」中允许 Quillomar，然后重新连接。",
    u"遠端電腦尚未授予螢幕錄製權限，因此無法擷取畫面。請在遠端電腦的「系統設定 → 隱私權與安全性 → 螢幕錄製」中允許 Quillomar，然後重新連線。"};
constexpr Text kScreenFailed{
    u"The remote computer could not capture its screen, so this session ended. Reconnect later; if it keeps happening, open Details and send the text to your administrator.",
    u"远程电脑无法获取屏幕画面，本次会话已结束。请稍后重新连接；如果问题持续出现，请打开「详情」并将其中的文字发送给管理员。",
    u"遠端電腦無法擷取螢幕畫面，這次工作階段已結束。請稍後重新連線；如果問題持續發生，請開啟「詳情」並將其中的文字傳送給管理員。"};

}  // namespace

const Text& link_state_text(SessionLinkState state) {
    switch (state) {
        case SessionLinkState::Connecting: return kConnecting;
        case SessionLinkState::Reconnecting: return kReconnecting;
        case SessionLinkState::Lost: return kDisconnected;
        case SessionLinkState::Connected:
        case SessionLinkState::Fault: return kConnected;
    }
    std::unreachable();
}

LocalizedText fault_text(SessionFault fault, const QString& detail) {
    if (fault == SessionFault::Frame) return {kFrameError, {detail}};
    return detail.isEmpty() ? LocalizedText(kOptionsFailed) : LocalizedText(kOptionsFailedWhy, {detail});
}

std::optional<HostScreenFailure> classify_host_screen_failure(const bridge::SessionLinkLost& lost) {
    if (lost.code != "host_screen_unavailable") return std::nullopt;
    static const std::regex kKind("kind=([a-z_]+)");
    std::smatch found;
    const std::string kind = std::regex_search(lost.message, found, kKind) ? found[1].str() : "";
    const bool out_of_reach = kind == "secure_desktop" || kind == "desktop_inaccessible";
    const Text& text = out_of_reach                  ? kScreenUnavailable
                       : kind == "permission_denied" ? kScreenPermissionDenied
                                                     : kScreenFailed;
    const std::string details = fmt::format("session/{}: {}", lost.code, lost.message);
    return HostScreenFailure{text, QString::fromStdString(details)};
}

}  // namespace quillomar::app

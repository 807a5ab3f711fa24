#include "app/core/connect/connect_failure.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <regex>

#include "app/core/account/key_storage_texts.h"
#include "app/core/common/logged_name.h"
#include "app/core/connect/host_version.h"
#include "client/bridge/session_records.h"

namespace quillomar::app {
namespace {

namespace bridge = client::bridge;
using Kind = ConnectFailureKind;
using ErrorKind = bridge::ConnectErrorKind;

constexpr Text kKeyUnusable{
    u"This device's controller key cannot be used here (this often happens when the app's data was copied from another computer). Regenerate this device's controller key and request authorization.",
    u"本机的控制端密钥在这里无法使用（常见原因是应用数据从另一台电脑复制而来）。请重新生成本机控制端密钥并申请授权。",
    u"本機的控制端金鑰在這裡無法使用（常見原因是應用程式資料從另一台電腦複製而來）。請重新產生本機控制端金鑰並申請授權。"};
constexpr Text kKeyAuthCanceled{
    u"Signing with this device's controller key was cancelled, so the connection was not made. Connect again.",
    u"本机控制端密钥的签名已取消，因此没有连接。请重新连接。",
    u"本機控制端金鑰的簽章已取消，因此沒有連線。請重新連線。"};
constexpr Text kKeyUnavailable{
    u"This device's controller key could not sign right now. Try again; if it keeps happening, open Details.",
    u"本机的控制端密钥暂时无法签名。请重试；如果问题持续出现，请打开「详情」。",
    u"本機的控制端金鑰暫時無法簽章。請重試；如果問題持續發生，請開啟「詳情」。"};
constexpr Text kNotAuthorized{
    u"The remote device refused this device: it is not yet authorized to connect to it. Ask the account owner to approve this device on the Device grants page of the portal, then connect again.",
    u"远程设备拒绝了本机：本机尚未获得连接授权。请账号所有者在门户的「设备授权」页批准本机，然后重新连接。",
    u"遠端裝置拒絕了本機：本機尚未取得連線授權。請帳號擁有者在入口網站的「裝置授權」頁核准本機，然後重新連線。"};
constexpr Text kUnreachable{
    u"The connection timed out with no answer from the remote device. It may be offline, not accepting remote control, or unreachable from this network. Check that it is online and try again.",
    u"连接超时，远程设备没有应答。它可能不在线、未开启被控，或从当前网络无法到达。请确认它在线后重试。",
    u"連線逾時，遠端裝置沒有回應。它可能已離線、未允許遠端控制，或無法從目前的網路連線。請確認它已上線後重試。"};
constexpr Text kNetworkWithCode{
    u"Network error (system error %1); the connection was not made. Check this device's network, VPN or proxy and try again.",
    u"网络错误（系统错误 %1），未能连接。请检查本机的网络、VPN 或代理后重试。",
    u"網路錯誤（系統錯誤 %1），未能連線。請檢查本機的網路、VPN 或代理伺服器後重試。"};
constexpr Text kNetwork{
    u"Network error; the connection was not made. Check this device's network, VPN or proxy and try again.",
    u"网络错误，未能连接。请检查本机的网络、VPN 或代理后重试。",
    u"網路錯誤，未能連線。請檢查本機的網路、VPN 或代理伺服器後重試。"};
constexpr Text kNoPop{u"Could not reach a Quillomar access server. Check the network and try again.",
                      u"无法连接到 Quillomar 接入服务器。请检查网络后重试。",
                      u"無法連線到 Quillomar 接入伺服器。請檢查網路後重試。"};
constexpr Text kUpgradeHost{
    u"This host is running an older version that would put key material on the network in the clear. The connection was stopped before anything was sent. Upgrade the host and try again.",
    u"该主机运行的是旧版本，会在网络上明文传输密钥材料。连接已在发送任何内容之前中止。请升级该主机后重试。",
    u"該主機執行的是舊版本，會在網路上以明文傳輸金鑰資料。連線已在傳送任何內容之前中止。請升級該主機後重試。"};
constexpr Text kOther{
    u"Connection failed (%1). Try again; if it keeps happening, open Details and send the text to your administrator.",
    u"连接失败（%1）。请重试；如果问题持续出现，请打开「详情」并将其中的文字发送给管理员。",
    u"連線失敗（%1）。請重試；如果問題持續發生，請開啟「詳情」並將其中的文字傳送給管理員。"};
constexpr Text kHostBusy{
    u"Another device is controlling this computer right now. Try again when that session has ended.",
    u"另一台设备正在控制这台电脑。请在对方结束会话后重试。",
    u"另一台裝置正在控制這台電腦。請在對方結束工作階段後重試。"};
constexpr Text kHostDismissed{
    u"The person at the remote computer has ended the session. That computer refuses this device for 10 minutes.",
    u"远程电脑的使用者结束了会话。该电脑会在 10 分钟内拒绝本机连接。",
    u"遠端電腦的使用者結束了工作階段。該電腦會在 10 分鐘內拒絕本機連線。"};
constexpr Text kWrongClock{
    u"This computer's clock is wrong, so the connection was not made. Set the date and time, then connect again.",
    u"本机的时钟不正确，因此没有连接。请设置日期和时间，然后重新连接。",
    u"本機的時鐘不正確，因此沒有連線。請設定日期和時間，然後重新連線。"};

constexpr Text kNoIpv4{
    u"This network only supports IPv6, but Quillomar's access servers need IPv4. Connect to another network, or turn on IPv4 in this one.",
    u"当前网络仅支持 IPv6，而 Quillomar 接入服务器需要 IPv4。请连接其他网络，或为此网络启用 IPv4。",
    u"目前的網路僅支援 IPv6，而 Quillomar 接入伺服器需要 IPv4。請連線至其他網路，或為此網路啟用 IPv4。"};

/// The client library's codes for a key that can never sign again.
constexpr auto kLostKeys = std::to_array<std::string_view>(
    {"BlobMissing", "BlobCorrupt", "PlatformKeyMissingOrInvalidated", "ProvenanceMismatch",
     "AlgorithmMismatch", "DecryptAuthFailed", "DigestMismatch", "InvalidCanonicalPubkey",
     "InsecureBackendDisabled", "ProductionFallbackDisabled"});
/// Error numbers of EWOULDBLOCK and ETIMEDOUT on macOS, Linux and Windows.
constexpr auto kTimeouts = std::to_array<std::string_view>({"35", "11", "60", "110", "10060", "10035"});

constexpr struct {
    std::string_view code;
    Kind kind;
} kKindsByCode[] = {
    {"controller_hardware_unavailable", Kind::ControllerHardwareUnavailable},
    {"controller_key_unusable", Kind::ControllerKeyUnusable},
    {"controller_key_load_failed", Kind::ControllerKeyUnusable},
    {"controller_key_blob_missing", Kind::ControllerKeyUnusable},
    {"trust_state_unreadable", Kind::ControllerKeyUnusable},
    {"account_mismatch", Kind::ControllerKeyUnusable},
    {"controller_key_auth_canceled", Kind::ControllerKeyAuthCanceled},
    {"auth_canceled", Kind::ControllerKeyAuthCanceled},
    {"controller_key_unavailable", Kind::ControllerKeyUnavailable},
    {"host_authorization_denied", Kind::HostAuthorizationDenied},
    {"acl_denied", Kind::HostAuthorizationDenied},
    {"host_key_exposure_upgrade_required", Kind::HostUpgradeRequired},
    {"host_below_version_floor", Kind::HostBelowVersionFloor},
};

std::optional<std::string> first_match(const std::string& text, const char* pattern) {
    std::smatch found;
    if (!std::regex_search(text, found, std::regex(pattern))) return std::nullopt;
    return found[1].str();
}

template <std::size_t N>
bool is_one_of(const std::array<std::string_view, N>& values, std::string_view value) {
    return std::ranges::find(values, value) != values.end();
}

bool is_timeout(const std::string& message, const std::optional<std::string>& os_error) {
    const QString text = QString::fromStdString(message);
    return text.contains("waiting for ZQ-RV1 relay reply") || text.contains("waiting for federated reply") ||
           text.contains("timed out", Qt::CaseInsensitive) || text.contains("timeout", Qt::CaseInsensitive) ||
           (os_error && is_one_of(kTimeouts, *os_error));
}

Kind kind_of(const bridge::ConnectErrorInfo& error, const std::optional<std::string>& os_error) {
    const std::string& message = error.message;
    const auto by_code =
        std::ranges::find(kKindsByCode, error.code, [](const auto& one) { return one.code; });
    if (by_code != std::end(kKindsByCode)) return by_code->kind;
    if (error.kind == ErrorKind::AuthorizationDenied) return Kind::HostAuthorizationDenied;
    if (const auto custody = first_match(message, "controller custody sign failed: ([A-Za-z]+)")) {
        if (is_one_of(kLostKeys, *custody)) return Kind::ControllerKeyUnusable;
        return *custody == "AuthCanceled" ? Kind::ControllerKeyAuthCanceled : Kind::ControllerKeyUnavailable;
    }
    if (message.contains("host_authorization_denied")) return Kind::HostAuthorizationDenied;
    if (error.kind == ErrorKind::Rendezvous) {
        if (message.starts_with("host busy:")) return Kind::HostBusy;
        if (message.starts_with("host refused:")) return Kind::HostDismissed;
        if (message.ends_with("ZQ-RV1 signature timestamp")) return Kind::WrongClock;  // "stale" or "future"
        if (message.contains("unexpected reply prefix"))
            return Kind::HostUnreachable;  // no relay knows the host
    }
    if (is_timeout(message, os_error)) return Kind::HostUnreachable;
    if (error.kind == ErrorKind::PopSelector) return Kind::PopUnavailable;
    if (error.kind == ErrorKind::Io || os_error) return Kind::Network;
    return Kind::Other;
}

/// Returns the reason, which precedes the first colon of the message.
std::string hardware_reason(const std::string& message) {
    const std::size_t colon = message.find(':');
    if (colon == 0 || colon == std::string::npos) return "check_failed";
    return QString::fromStdString(message.substr(0, colon)).trimmed().toStdString();
}

}  // namespace

ConnectFailure classify_connect_failure(const std::optional<bridge::ConnectErrorInfo>& error) {
    if (!error) return {};
    ConnectFailure failure{
        .code = error->code,
        .detail = fmt::format("{}/{}: {}", logged_name(error->kind), error->code, error->message),
        .os_error = first_match(error->message, R"(\(os error (-?[0-9]+)\))")};
    failure.kind = kind_of(*error, failure.os_error);
    if (failure.kind == Kind::ControllerHardwareUnavailable) {
        failure.os_error.reset();
        failure.hardware_reason = hardware_reason(error->message);
    }
    return failure;
}

LocalizedText connect_failure_text(const ConnectFailure& failure) {
    switch (failure.kind) {
        case Kind::ControllerHardwareUnavailable:
            return controller_hardware_reason_text(failure.hardware_reason.value_or("check_failed"));
        case Kind::ControllerKeyUnusable: return kKeyUnusable;
        case Kind::ControllerKeyAuthCanceled: return kKeyAuthCanceled;
        case Kind::ControllerKeyUnavailable: return kKeyUnavailable;
        case Kind::HostAuthorizationDenied: return kNotAuthorized;
        case Kind::HostUnreachable: return kUnreachable;
        case Kind::Network:
            if (!failure.os_error) return kNetwork;
            return {kNetworkWithCode, {QString::fromStdString(*failure.os_error)}};
        case Kind::PopUnavailable: return kNoPop;
        case Kind::HostUpgradeRequired: return kUpgradeHost;
        case Kind::HostBelowVersionFloor: return host_version_too_old_text({});
        case Kind::HostBusy: return kHostBusy;
        case Kind::HostDismissed: return kHostDismissed;
        case Kind::WrongClock: return kWrongClock;
        case Kind::NoIpv4: return kNoIpv4;
        case Kind::Other: break;
    }
    return {kOther, {QString::fromStdString(failure.code)}};
}

}  // namespace quillomar::app

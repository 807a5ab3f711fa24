#include "app/core/home/device_state.h"

#include "app/core/connect/connect_target.h"

namespace quillomar::app {
namespace {

using std::chrono::floor;

constexpr Text kCannotControl{u"Can't control", u"无法控制", u"無法控制"};
constexpr Text kOffline{u"Offline", u"离线", u"離線"};
constexpr Text kNotAuthorized{u"Not authorized", u"未授权", u"未授權"};
constexpr Text kUnavailable{u"Unavailable", u"不可用", u"不可用"};

constexpr Text kWhyOffline{u"This device is offline. You can connect as soon as it is back.",
                           u"此设备已离线。重新上线后即可连接。", u"此裝置已離線。重新上線後即可連線。"};
constexpr Text kWhyNotAuthorized{
    u"This account has view-only access to the device. Request remote-control permission in the Trust Center.",
    u"当前账号对此设备仅有查看权限。请在信任中心申请远程控制权限。",
    u"目前的帳號對此裝置僅有檢視權限。請在信任中心申請遠端控制權限。"};

constexpr Text kOnline{u"Online", u"在线", u"線上"};
constexpr Text kNeverSeen{u"Last seen unknown", u"上次在线时间未知", u"上次上線時間不明"};
constexpr Text kJustNow{u"Just now", u"刚刚", u"剛剛"};
constexpr Text kMinutesAgo{u"%1 min ago", u"%1 分钟前", u"%1 分鐘前"};
constexpr Text kHoursAgo{u"%1 h ago", u"%1 小时前", u"%1 小時前"};
constexpr Text kDaysAgo{u"%1 d ago", u"%1 天前", u"%1 天前"};

}  // namespace

std::optional<DeviceBlockReason> device_block_reason_of(const client::bridge::DeviceListItem& device,
                                                        bool can_control) {
    const QString permission = QString::fromStdString(device.effective_permission.value_or(""));
    if (!can_control) return DeviceBlockReason::ControllerUnavailable;
    if (target_of_device_item(device).isEmpty()) return DeviceBlockReason::Unreachable;
    if (!device.can_connect && permission.compare(u"control", Qt::CaseInsensitive) != 0)
        return DeviceBlockReason::NoPermission;
    if (!device.host_online) return DeviceBlockReason::Offline;
    return std::nullopt;
}

LocalizedText device_block_badge(DeviceBlockReason reason) {
    switch (reason) {
        case DeviceBlockReason::ControllerUnavailable: return kCannotControl;
        case DeviceBlockReason::Unreachable: return kUnavailable;
        case DeviceBlockReason::NoPermission: return kNotAuthorized;
        case DeviceBlockReason::Offline: return kOffline;
    }
    return {};
}

LocalizedText device_block_explanation(DeviceBlockReason reason) {
    switch (reason) {
        case DeviceBlockReason::ControllerUnavailable: return {};
        case DeviceBlockReason::Unreachable: return kNoConnectableHost;
        case DeviceBlockReason::NoPermission: return kWhyNotAuthorized;
        case DeviceBlockReason::Offline: return kWhyOffline;
    }
    return {};
}

QString device_id_text(const client::bridge::DeviceListItem& device) {
    constexpr qsizetype kGroup = 3;
    QString text = QString::fromStdString(device.palvenor_id);
    if (text.isEmpty()) text = target_of_device_item(device);
    if (text.isEmpty()) return QStringLiteral("—");
    for (qsizetype end = kGroup; end < text.size(); end += kGroup + 1) text.insert(end, u' ');
    return text;
}

LocalizedText device_presence_text(const client::bridge::DeviceListItem& device, base::UtcTime now) {
    if (device.host_online) return kOnline;
    const auto& last_seen = device.host_last_seen_at ? device.host_last_seen_at : device.last_seen_at;
    const auto seen = last_seen ? base::parse_rfc3339(*last_seen) : std::nullopt;
    if (!seen) return kNeverSeen;
    const auto ago = now - *seen;
    const auto count = [](auto units) { return QStringList(QString::number(units.count())); };
    if (ago < std::chrono::minutes(1)) return kJustNow;
    if (ago < std::chrono::hours(1)) return {kMinutesAgo, count(floor<std::chrono::minutes>(ago))};
    if (ago < std::chrono::days(1)) return {kHoursAgo, count(floor<std::chrono::hours>(ago))};
    return {kDaysAgo, count(floor<std::chrono::days>(ago))};
}

}  // namespace quillomar::app

#include "app/core/connect/connect_target.h"

#include <QRegularExpression>

namespace quillomar::app {
namespace {

bool is_match(const QString& text, const char* pattern) {
    return QRegularExpression(QRegularExpression::anchoredPattern(QLatin1String(pattern)))
        .match(text)
        .hasMatch();
}

QString target_in(const std::optional<std::string>& id) {
    return normalize_target(QString::fromStdString(id.value_or("")));
}

}  // namespace

QString normalize_target(const QString& text) {
    const QString target = text.trimmed();
    return is_device_id(target) ? target.toLower() : target;
}

std::optional<QString> access_id_of(const QString& text) {
    QString digits = text;
    digits.removeIf([](QChar c) { return c.isSpace() || c == u'-'; });
    if (!is_match(digits, "[1-9][0-9]{7}")) return std::nullopt;
    return digits;
}

bool is_device_id(const QString& text) { return is_match(text, "[0-9a-fA-F]{32}"); }

bool is_direct_address(const QString& text) {
    static constexpr int kMaxPort = 65535;
    return is_match(
               text,
               R"(((25[0-5]|2[0-4]\d|1\d\d|[1-9]?\d)\.){3}(25[0-5]|2[0-4]\d|1\d\d|[1-9]?\d):[1-9]\d{0,4})") &&
           text.section(u':', 1).toInt() <= kMaxPort;
}

QString target_of_device_item(const bridge::DeviceListItem& device) {
    const QString target = target_in(device.connectable_host_id);
    return target.isEmpty() ? target_in(device.host_id) : target;
}

const bridge::DeviceListItem* find_device_item_by_target(const std::vector<bridge::DeviceListItem>& devices,
                                                         const QString& host_id) {
    const auto found = std::ranges::find_if(devices, [&](const bridge::DeviceListItem& device) {
        return target_of_device_item(device) == host_id || target_in(device.host_id) == host_id;
    });
    return found == devices.end() ? nullptr : &*found;
}

std::vector<bridge::DeviceListItem> devices_of_name(const std::vector<bridge::DeviceListItem>& devices,
                                                    const QString& name) {
    for (const Qt::CaseSensitivity sensitivity : {Qt::CaseSensitive, Qt::CaseInsensitive}) {
        std::vector<bridge::DeviceListItem> reachable, others;
        for (const bridge::DeviceListItem& device : devices) {
            const QString hostname = QString::fromStdString(device.hostname).trimmed();
            if (hostname.compare(name, sensitivity) != 0) continue;
            (target_of_device_item(device).isEmpty() ? others : reachable).push_back(device);
        }
        if (!reachable.empty()) return reachable;
        if (!others.empty()) return others;
    }
    return {};
}

QString resolve_direct_host_id(const KnownComputers& known, const bridge::DeviceListItem* device) {
    if (device && is_device_id(target_of_device_item(*device))) return target_of_device_item(*device);
    std::set<QString> ids;
    for (const PortalHostRecord& host : known.hosts) ids.insert(target_in(host.host_id));
    for (const bridge::DeviceListItem& each : known.devices) ids.insert(target_of_device_item(each));
    std::erase_if(ids, [&](const QString& id) {
        return !is_device_id(id) || known.own_ids.contains(id.toStdString());
    });
    return ids.size() == 1 ? *ids.begin() : QString();
}

}  // namespace quillomar::app

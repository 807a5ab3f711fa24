#pragma once

#include <QString>
#include <optional>
#include <set>
#include <vector>

#include "app/core/common/words.h"
#include "client/bridge/account_records.h"

/// How people name the computer that they want to reach: by its eight-digit access id, its 32-digit device
/// id, or its address and port in the local network.
namespace quillomar::app {

namespace bridge = client::bridge;

/// A host of the account, as the account service lists it.
struct PortalHostRecord {
    std::string host_id;
    std::optional<std::string> display_id = {};  ///< the access id
    std::optional<std::string> device_label = {};
};

/// What the account's lists tell, as they were loaded last.
struct KnownComputers {
    std::vector<bridge::DeviceListItem> devices;
    std::vector<PortalHostRecord> hosts;
    std::set<std::string> own_ids = {};  ///< by which this computer is among them
};

/// A text as it names one computer: without blanks around it, and a device id in small letters.
QString as_target(const QString& text);
/// Blanks and hyphens don't count.
std::optional<QString> access_id_of(const QString& text);
bool is_device_id(const QString& text);
/// An IPv4 address with a port.
bool is_direct_address(const QString& text);

/// Where a connection to this device goes; empty when it can't be reached.
QString target_of_device_item(const bridge::DeviceListItem& device);
/// What people read about such a one.
inline constexpr Text kNoConnectableHost{u"This device has no connectable host yet, so it cannot be reached.",
                                         u"此设备尚无可连接的主机，暂时无法访问。",
                                         u"此裝置尚無可連線的主機，暫時無法存取。"};
/// The device that has this host id.
const bridge::DeviceListItem* find_device_item_by_target(const std::vector<bridge::DeviceListItem>& devices,
                                                         const QString& host_id);
/// The devices that are called so; those that can't be reached only where there is no other.
std::vector<bridge::DeviceListItem> devices_of_name(const std::vector<bridge::DeviceListItem>& devices,
                                                    const QString& name);
/// Whose address a direct one is: the device's, else that of the only other computer that is known. Empty
/// when that can't be told.
QString resolve_direct_host_id(const KnownComputers& known, const bridge::DeviceListItem* device);

}  // namespace quillomar::app

#pragma once

#include <QString>
#include <optional>
#include <set>
#include <vector>

#include "app/core/common/localized_text.h"
#include "client/bridge/account_records.h"

/// Parses the ways in which users specify a computer: its eight-digit access id, its 32-digit device id, or
/// its address and port in the local network.
namespace quillomar::app {

namespace bridge = client::bridge;

/// A host of the account, as the account service lists it.
struct PortalHostRecord {
    std::string host_id;
    std::optional<std::string> display_id = {};  ///< the access id
    std::optional<std::string> device_label = {};
};

/// The account's devices and hosts, as they were last loaded.
struct KnownComputers {
    std::vector<bridge::DeviceListItem> devices;
    std::vector<PortalHostRecord> hosts;
    std::set<std::string> own_ids = {};  ///< ids under which this computer itself may be listed
};

/// Removes surrounding whitespace, and converts a device id to lower case.
QString normalize_target(const QString& text);
/// Returns the text as an access id, without spaces and hyphens, or std::nullopt if it isn't one.
std::optional<QString> access_id_of(const QString& text);
bool is_device_id(const QString& text);
/// Returns true for an IPv4 address with a port.
bool is_direct_address(const QString& text);

/// Returns the host id to connect to for this device. Empty if the device can't be reached.
QString target_of_device_item(const bridge::DeviceListItem& device);
/// Shown for devices for which target_of_device_item() returns an empty string.
inline constexpr Text kNoConnectableHost{u"This device has no connectable host yet, so it cannot be reached.",
                                         u"此设备尚无可连接的主机，暂时无法访问。",
                                         u"此裝置尚無可連線的主機，暫時無法存取。"};
/// Returns the device with this host id, or nullptr.
const bridge::DeviceListItem* find_device_item_by_target(const std::vector<bridge::DeviceListItem>& devices,
                                                         const QString& host_id);
/// Returns the devices with this name, or those whose names differ only in case if there are none. Includes
/// unreachable ones only if there are no others.
std::vector<bridge::DeviceListItem> devices_of_name(const std::vector<bridge::DeviceListItem>& devices,
                                                    const QString& name);
/// Returns the host id for a direct address: the id of `device`, or of the only other known computer. Empty
/// if there are several.
QString resolve_direct_host_id(const KnownComputers& known, const bridge::DeviceListItem* device);

}  // namespace quillomar::app

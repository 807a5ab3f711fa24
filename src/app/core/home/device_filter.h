#pragma once

#include <array>
#include <set>
#include <string>
#include <vector>

#include "app/core/common/device_os.h"
#include "client/bridge/account_records.h"

namespace quillomar::app {

enum class HomeDeviceTab { All, Mine, Favourites };

/// Which of the account's devices a person wants to see: a group, and of it one platform.
struct DeviceFilter {
    HomeDeviceTab group = HomeDeviceTab::All;
    DeviceOs platform = DeviceOs::All;
    bool operator==(const DeviceFilter&) const = default;
};

/// The filter's result, with what other filters would give.
struct FilteredDevices {
    /// A filter that makes no sense for these devices is replaced by the nearest that does.
    DeviceFilter filter;
    bool offers_all = false;  ///< not all devices are the person's own
    struct Platform {
        DeviceOs platform;
        int count;  ///< in this group
    };
    std::vector<Platform> platforms = {};  ///< to choose from: all, and those that occur
    std::vector<const client::bridge::DeviceListItem*> shown = {};
};
/// `favourites` are ids of devices, `person` is the id of whoever is signed in.
FilteredDevices filter_devices(const std::vector<client::bridge::DeviceListItem>& devices,
                               const DeviceFilter& filter, const std::set<std::string>& favourites,
                               const std::string& person);

}  // namespace quillomar::app

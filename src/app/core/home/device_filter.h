#pragma once

#include <array>
#include <set>
#include <string>
#include <vector>

#include "app/core/common/device_os.h"
#include "client/bridge/account_records.h"

namespace quillomar::app {

enum class HomeDeviceTab { All, Mine, Favourites };

/// The user's filter for the account's devices: a group, and a platform within it.
struct DeviceFilter {
    HomeDeviceTab group = HomeDeviceTab::All;
    DeviceOs platform = DeviceOs::All;
    bool operator==(const DeviceFilter&) const = default;
};

/// The devices that match a filter, and the filters that can be offered.
struct FilteredDevices {
    /// The filter that was applied. Differs from the requested one if that is useless for these devices, such
    /// as a platform that none of them has.
    DeviceFilter filter;
    bool offers_all = false;  ///< false if all devices belong to the user
    struct Platform {
        DeviceOs platform;
        int count;  ///< devices in this group
    };
    std::vector<Platform> platforms = {};  ///< All, and each platform that occurs
    std::vector<const client::bridge::DeviceListItem*> shown = {};
};
/// `favourites` contains ids of devices. `user_id` is the signed-in user's id.
FilteredDevices filter_devices(const std::vector<client::bridge::DeviceListItem>& devices,
                               const DeviceFilter& filter, const std::set<std::string>& favourites,
                               const std::string& user_id);

}  // namespace quillomar::app

#include "app/core/home/device_filter.h"

#include <algorithm>

#include "app/core/connect/connect_target.h"

namespace quillomar::app {
namespace {

using client::bridge::DeviceListItem;
using Devices = std::vector<const DeviceListItem*>;

DeviceOs platform_of(const DeviceListItem& device) {
    return device_os_from_platform(QString::fromStdString(device.os));
}

using NameAndOwner = std::pair<std::string, std::optional<std::string>>;

std::set<NameAndOwner> names_of_hosts(const std::vector<DeviceListItem>& devices) {
    std::set<NameAndOwner> names;
    for (const DeviceListItem& device : devices)
        if (!device.hostname.empty() && !target_of_device_item(device).isEmpty())
            names.emplace(device.hostname, device.owner_user_id);
    return names;
}

bool is_listed_device(const DeviceListItem& device, const std::set<NameAndOwner>& hosts) {
    if (!target_of_device_item(device).isEmpty()) return true;
    const DeviceOs platform = platform_of(device);
    if (platform == DeviceOs::IOS || platform == DeviceOs::Android) return false;
    // A computer gets a new id when it becomes a host. The account may still list the old one.
    return !hosts.contains({device.hostname, device.owner_user_id});
}

bool belongs_to(const DeviceListItem& device, const std::string& user_id) {
    return device.owner_user_id == user_id || (device.owner && device.owner->id == user_id);
}

int count(const Devices& devices, DeviceOs platform) {
    const auto matches = [&](const DeviceListItem* device) {
        return platform == DeviceOs::All || platform_of(*device) == platform;
    };
    return static_cast<int>(std::ranges::count_if(devices, matches));
}

}  // namespace

FilteredDevices filter_devices(const std::vector<DeviceListItem>& devices, const DeviceFilter& filter,
                               const std::set<std::string>& favourites, const std::string& user_id) {
    const auto hosts = names_of_hosts(devices);
    Devices listed;
    for (const DeviceListItem& device : devices)
        if (is_listed_device(device, hosts)) listed.push_back(&device);
    const auto matching = [&](auto&& condition) {
        Devices found;
        std::ranges::copy_if(listed, std::back_inserter(found), condition);
        return found;
    };
    const Devices mine = matching([&](const auto* device) { return belongs_to(*device, user_id); });

    FilteredDevices result{.filter = filter, .offers_all = mine.size() < listed.size()};
    HomeDeviceTab& group = result.filter.group;
    if (group == HomeDeviceTab::All && !result.offers_all) group = HomeDeviceTab::Mine;
    result.shown = group == HomeDeviceTab::All ? listed
                   : group == HomeDeviceTab::Mine
                       ? mine
                       : matching([&](const auto* device) { return favourites.contains(device->id); });

    DeviceOs& platform = result.filter.platform;
    if (count(listed, platform) == 0) platform = DeviceOs::All;
    for (const DeviceOs each : {DeviceOs::All, DeviceOs::MacOS, DeviceOs::Windows, DeviceOs::Linux}) {
        if (each == DeviceOs::All || count(listed, each) > 0)
            result.platforms.push_back({each, count(result.shown, each)});
    }
    std::erase_if(result.shown, [&](const auto* device) {
        return platform != DeviceOs::All && platform_of(*device) != platform;
    });
    return result;
}

}  // namespace quillomar::app

#include "app/core/home/device_filter.h"

#include <gtest/gtest.h>

namespace quillomar::app {
namespace {

using client::bridge::DeviceListItem;
using Tab = HomeDeviceTab;

DeviceListItem device(const char* id, const char* os, std::optional<std::string> owner = {}) {
    DeviceListItem device;
    device.id = id;
    device.os = os;
    device.owner_user_id = std::move(owner);
    return device;
}
/// Ada's own Mac and phone, and two computers of other users.
std::vector<DeviceListItem> devices() {
    return {device("mac", "macOS 15.1", "ada"), device("phone", "Android 13", "ada"),
            device("server", "Ubuntu 22.04"), device("desk", "Windows 11", "bob")};
}

std::string names(const FilteredDevices& result) {
    std::string names;
    for (const DeviceListItem* device : result.shown) names += device->id + " ";
    return names;
}
std::string counts(const FilteredDevices& result) {
    std::string counts;
    for (const auto& [platform, count] : result.platforms) counts += std::to_string(count) + " ";
    return counts;
}

TEST(DeviceFilterTest, FiltersByGroupAndPlatform) {
    const auto all = devices();
    const auto filtered = [&](DeviceFilter filter) { return filter_devices(all, filter, {"desk"}, "ada"); };

    const FilteredDevices everything = filtered({});
    EXPECT_TRUE(everything.offers_all);
    EXPECT_EQ(names(everything), "mac server desk ") << "the phone can't be controlled";
    EXPECT_EQ(counts(everything), "3 1 1 1 ") << "all, macOS, Windows, Linux";

    EXPECT_EQ(names(filtered({.group = Tab::Mine})), "mac ");
    EXPECT_EQ(counts(filtered({.group = Tab::Mine})), "1 1 0 0 ");
    EXPECT_EQ(names(filtered({.group = Tab::Favourites})), "desk ");
    EXPECT_EQ(names(filtered({.platform = DeviceOs::Linux})), "server ");
    EXPECT_EQ(names(filtered({Tab::Mine, DeviceOs::Windows})), "");
}

TEST(DeviceFilterTest, HidesTheOldEntryOfADeviceThatBecameAHost) {
    auto all = devices();
    for (const char* const id : {"old", "host", "namesake"}) {
        all.push_back(device(id, "linux", "ada"));
        all.back().hostname = "studio";
    }
    EXPECT_EQ(names(filter_devices(all, {}, {}, "ada")), "mac server desk old host namesake ");
    all[5].host_id = "host";
    all[6].owner_user_id = "bob";
    EXPECT_EQ(names(filter_devices(all, {}, {}, "ada")), "mac server desk host namesake ");
}

TEST(DeviceFilterTest, ReplacesFiltersThatArentOffered) {
    auto mine = devices();
    mine.resize(2);
    mine[1].host_id = "host";  // a phone that can be controlled
    const auto result = filter_devices(mine, {Tab::All, DeviceOs::Windows}, {}, "ada");
    EXPECT_FALSE(result.offers_all);
    EXPECT_EQ(result.filter, (DeviceFilter{Tab::Mine, DeviceOs::All}));
    EXPECT_EQ(names(result), "mac phone ");

    mine[0].owner_user_id.reset();
    mine[0].owner.emplace().id = "ada";
    EXPECT_FALSE(filter_devices(mine, {}, {}, "ada").offers_all);
    EXPECT_EQ(filter_devices({}, {}, {}, "ada").filter.group, Tab::Mine);
}

}  // namespace
}  // namespace quillomar::app

#include "app/core/home/device_state.h"

#include <gtest/gtest.h>

namespace quillomar::app {
namespace {

using client::bridge::DeviceListItem;

DeviceListItem ready() {
    DeviceListItem device;
    device.effective_permission = "CONTROL";
    device.connectable_host_id = std::string(32, 'a');
    device.host_online = true;
    return device;
}

TEST(DeviceStateTest, ReturnsTheMostImportantBlockReason) {
    using Reason = DeviceBlockReason;
    DeviceListItem device = ready();
    EXPECT_EQ(device_block_reason_of(device, true), std::nullopt);
    EXPECT_EQ(device_block_reason_of(device, false), Reason::ControllerUnavailable);
    device.host_online = false;
    EXPECT_EQ(device_block_reason_of(device, true), Reason::Offline);
    device.effective_permission = "view";
    EXPECT_EQ(device_block_reason_of(device, true), Reason::NoPermission);
    device.can_connect = true;
    EXPECT_EQ(device_block_reason_of(device, true), Reason::Offline);
    device.host_online = true;
    device.connectable_host_id = "";
    EXPECT_EQ(device_block_reason_of(device, true), Reason::Unreachable);
    device.host_id = std::string(32, 'b');
    EXPECT_EQ(device_block_reason_of(device, true), std::nullopt);
}

TEST(DeviceStateTest, GroupsTheDigitsOfTheId) {
    DeviceListItem device;
    EXPECT_EQ(device_id_text(device), u"—");
    device.host_id = std::string(32, 'b');
    EXPECT_EQ(device_id_text(device), QString("bbb ").repeated(10) + "bb");
    device.palvenor_id = "1234";
    EXPECT_EQ(device_id_text(device), "123 4");
    device.palvenor_id = "123456789";
    EXPECT_EQ(device_id_text(device), "123 456 789");
}

TEST(DeviceStateTest, DescribesWhenADeviceWasLastSeen) {
    const auto now = base::parse_rfc3339("2027-01-02T12:00:00Z").value();
    const std::pair<const char*, const char*> cases[] = {
        {"2027-01-02T12:05:00Z", "Just now"},   {"2027-01-02T11:59:01Z", "Just now"},
        {"2027-01-02T11:01:00Z", "59 min ago"}, {"2027-01-02T10:30:00Z", "1 h ago"},
        {"2027-01-01T12:00:01Z", "23 h ago"},   {"2027-01-01T06:00:00Z", "1 d ago"},
        {"some time ago", "Last seen unknown"}};
    set_language(Language::English);
    DeviceListItem device;
    EXPECT_EQ(device_presence_text(device, now).to_string(), "Last seen unknown");
    for (const auto& [seen, text] : cases) {
        device.last_seen_at = seen;
        EXPECT_EQ(device_presence_text(device, now).to_string(), text) << seen;
    }
    device.host_last_seen_at = "2027-01-02T11:58:00Z";
    EXPECT_EQ(device_presence_text(device, now).to_string(), "2 min ago")
        << "the host's time takes precedence";
    device.host_online = true;
    EXPECT_EQ(device_presence_text(device, now).to_string(), "Online");
}

}  // namespace
}  // namespace quillomar::app

#include "app/core/connect/connect_target.h"

#include <gtest/gtest.h>

#include "app/core/connect/typed_target.h"

namespace quillomar::app::testing {
namespace {

const std::string kFirst(32, 'a');
const std::string kSecond(32, 'b');

bridge::DeviceListItem device(const std::string& name, const std::string& connectable,
                              const std::string& host) {
    bridge::DeviceListItem item;
    item.hostname = name;
    item.connectable_host_id = connectable;
    item.host_id = host;
    return item;
}

TEST(ConnectTarget, ParsesAccessIds) {
    for (const char* const text : {"12345678", "1234 5678", " 1234-5678", "1234　5678"})
        EXPECT_EQ(access_id_of(text), QString("12345678")) << text;
    for (const char* const text : {"01234567", "1234567", "123456789", "1234567a", ""})
        EXPECT_FALSE(access_id_of(text)) << text;
}

TEST(ConnectTarget, RecognizesDirectAddresses) {
    for (const char* const text : {"10.0.0.5:21230", "255.255.255.255:65535", "0.0.0.0:1"})
        EXPECT_TRUE(is_direct_address(text)) << text;
    for (const char* const text : {"10.0.0.5", "10.0.0.5:0", "10.0.0.5:65536", "010.0.0.5:80",
                                   "10.0.0.256:80", "10.0.0.5:80 ", "10.0.0.5:080", "10.0.0:80"})
        EXPECT_FALSE(is_direct_address(text)) << text;
}

TEST(ConnectTarget, IdentifiesDevices) {
    EXPECT_EQ(target_of_device_item(device("", "  ", " " + kFirst)).toStdString(), kFirst);
    EXPECT_EQ(target_of_device_item(device("", std::string(32, 'B'), kFirst)).toStdString(), kSecond);
    EXPECT_EQ(target_of_device_item({}), "");

    const std::vector devices{device("office", kFirst, ""), device("home", "relay-7", kSecond),
                              device("twin", "", ""), device("twin", "", "")};
    EXPECT_EQ(find_device_item_by_target(devices, QString::fromStdString(kSecond)), &devices[1]);
    EXPECT_EQ(find_device_item_by_target(devices, "elsewhere"), nullptr);
}

TEST(ConnectTarget, FindsDevicesByName) {
    const std::vector devices{device("Home-PC", kFirst, ""), device("home-pc ", kSecond, ""),
                              device("OFFICE", "", ""), device("office", "", kFirst), device("ÄRA", "", "")};
    const auto found = [&](const char* name) {
        std::vector<std::string> names;
        for (const auto& device : devices_of_name(devices, name)) names.push_back(device.hostname);
        return names;
    };
    using Names = std::vector<std::string>;
    EXPECT_EQ(found("HOME-PC"), (Names{"Home-PC", "home-pc "}));
    EXPECT_EQ(found("home-pc"), Names{"home-pc "}) << "the exact name takes precedence";
    EXPECT_EQ(found("Office"), Names{"office"}) << "the other one can't be reached";
    EXPECT_EQ(found("OFFICE"), Names{"OFFICE"});
    EXPECT_EQ(found("ära"), Names{"ÄRA"});
    EXPECT_EQ(found("home"), Names{});
}

TEST(ConnectTarget, ResolvesTheHostOfADirectAddress) {
    const auto whose = [](const KnownComputers& known, const bridge::DeviceListItem* of = nullptr) {
        return resolve_direct_host_id(known, of).toStdString();
    };
    const auto clicked = device("home", kSecond, "");
    KnownComputers known{.devices = {device("office", kFirst, ""), device("phone", "", "x")},
                         .hosts = {{.host_id = std::string(32, 'A')}, {.host_id = "malformed"}}};
    EXPECT_EQ(whose({}), "");
    EXPECT_EQ(whose(known), kFirst);
    EXPECT_EQ(whose(known, &clicked), kSecond);
    known.hosts.push_back({.host_id = kSecond});
    EXPECT_EQ(whose(known), "") << "it could be either host";
    known.own_ids = {kFirst};
    EXPECT_EQ(whose(known), kSecond) << "this computer is not a target";
}

TEST(ConnectTarget, ReportsProblemsWithATypedTarget) {
    set_language(Language::English);
    const auto problem = [](const char* typed, bool signed_in) {
        return typed_target_problem(typed, signed_in).to_string().toStdString();
    };
    for (const bool signed_in : {false, true}) {
        EXPECT_EQ(problem(" ", signed_in), "Enter an access ID, a name or an address");
        EXPECT_EQ(problem(" 01234567", signed_in), "An 8-digit access ID cannot start with 0");
    }
    EXPECT_EQ(problem("12345678", false), "Sign in before using an 8-digit access ID");
    EXPECT_EQ(problem("10.0.0.5:21230", false), "Please sign in first");
    for (const char* const typed : {"12345678", "10.0.0.5:21230", "office"})
        EXPECT_EQ(problem(typed, true), "");
}

}  // namespace
}  // namespace quillomar::app::testing

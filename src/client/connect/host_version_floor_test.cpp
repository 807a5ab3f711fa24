#include "client/connect/host_version_floor.h"

#include <gtest/gtest.h>

#include <future>
#include <thread>

#include "base/file_lock.h"
#include "base/stored_file.h"
#include "base/testing/environment.h"
#include "base/testing/eventually.h"
#include "base/testing/temporary_folder.h"

namespace quillomar::client {
namespace {

using protocol::HostVersion;

constexpr HostVersion version(std::uint16_t patch) { return {4, 1, patch}; }

TEST(HostVersionFloor, AcceptsOnlyAValidFloorFromAManifest) {
    struct Case {
        const char* latest;
        std::optional<std::string_view> floor;
        bool enforce;
        std::optional<HostFloorState> state;
    };
    const Case cases[] = {
        {"4.1.31", "4.1.30", true, HostFloorState{version(30), true}},
        {"4.1.30", "4.1.30", false, HostFloorState{version(30), false}},
        {"4.1.31", std::nullopt, false, std::nullopt},
        {"4.1.31", std::nullopt, true, std::nullopt},
        {"4.1.31", "4.1.030", true, std::nullopt},
        {"4.1.31", "4.1", true, std::nullopt},
        {"", "4.1.30", true, std::nullopt},
        {"4.1.40", "4.2.0", true, std::nullopt},
    };
    for (const Case& test : cases) {
        EXPECT_EQ(observe_manifest_entry(test.latest, test.floor, test.enforce), test.state)
            << test.latest << " " << base::debug(test.floor);
    }
}

TEST(HostVersionFloor, ReadsTheValidPartsOfAFile) {
    const testing::TemporaryFolder folder;
    const auto path = folder / "floor.json";
    EXPECT_EQ(load_floor_state_at(path), HostFloorState());
    const std::pair<std::string_view, HostFloorState> cases[] = {
        {R"({"version":1,"floor":"4.1.30"})", {version(30), false}},
        {R"({"version":1,"floor":null,"enforce":true,"more":[1]})", {std::nullopt, true}},
        {R"({"version":1,"floor":"soon","enforce":true})", {std::nullopt, true}},
        {R"({"version":2,"floor":"9.9.9","enforce":true})", {}},
        {R"({"floor":"9.9.9","enforce":true})", {}},
        {"{", {}},
    };
    for (const auto& [text, state] : cases) {
        ASSERT_TRUE(base::store_file(path, bytes_of(text)));
        EXPECT_EQ(load_floor_state_at(path), state) << text;
    }
}

TEST(HostVersionFloor, StoredFloorNeverDecreases) {
    const testing::TemporaryFolder folder;
    const auto path = folder / "new" / "host_version_floor.json";
    std::vector<std::thread> writers;
    for (std::uint16_t patch : {33, 31, 30, 32}) {
        writers.emplace_back(
            [&path, patch] { EXPECT_TRUE(record_floor_state_at(path, {version(patch), patch == 30})); });
    }
    for (auto& writer : writers) writer.join();
    const std::string_view highest = R"({"version":1,"floor":"4.1.33","enforce":true})";
    EXPECT_EQ(base::read_text_file(path, 1000), highest);

    const auto written = std::filesystem::last_write_time(path);
    EXPECT_EQ(record_floor_state_at(path, {version(29), false}), (HostFloorState{version(33), true}));
    EXPECT_EQ(std::filesystem::last_write_time(path), written);
}

TEST(HostVersionFloor, DoesntWaitForAStoppedProcess) {
    const testing::TemporaryFolder folder;
    const auto path = folder / "host_version_floor.json";
    std::optional stopped = base::FileLock::acquire(folder / "host_version_floor.json.lock", 0s);
    auto recording =
        std::async(std::launch::async, [&] { return record_floor_state_at(path, {version(30), false}); });
    EXPECT_EQ(recording.wait_for(testing::kTimeout), std::future_status::ready);
    stopped.reset();
    EXPECT_EQ(recording.get().error().message(), "host floor store lock unusable");
}

TEST(HostVersionFloor, ManifestsCanOnlyTightenThePolicy) {
    const testing::TemporaryFolder folder;
    testing::ScopedEnvironment environment;
    const auto path = folder / "floor.json";
    environment.set("QUILLOMAR_HOST_VERSION_FLOOR_PATH", path.string());
    auto expect_policy = [](bool enforce, HostVersion floor) {
        const HostFloorPolicy policy = current_host_floor_policy();
        EXPECT_EQ(policy.enforce, enforce);
        EXPECT_EQ(policy.floor, floor);
    };
    expect_policy(false, version(28));
    observe_manifest_floor({version(20), false});
    expect_policy(false, version(28));
    observe_manifest_floor({version(30), true});
    observe_manifest_floor({version(29), false});
    expect_policy(true, version(30));
    EXPECT_FALSE(observe_host_floor_from_manifest_body(R"({"latest":"4.1.40"})"));
    EXPECT_FALSE(observe_host_floor_from_manifest_body(R"({"latest":1,"min_supported_host":"4.1.40"})"));
    EXPECT_TRUE(observe_host_floor_from_manifest_body(R"({"min_supported_host_enforce":true})"));
    expect_policy(true, version(30));
    EXPECT_TRUE(
        observe_host_floor_from_manifest_body(R"({"latest":"4.1.40","min_supported_host":"4.1.31"})"));
    expect_policy(true, version(31));
    observe_manifest_floor({version(30), true});
    EXPECT_EQ(load_floor_state_at(path), (HostFloorState{version(31), true}));

    // Another process has received a newer manifest.
    ASSERT_TRUE(record_floor_state_at(path, {version(35), false}));
    expect_policy(true, version(35));
    std::filesystem::remove(path);
    expect_policy(true, version(35));
}

}  // namespace
}  // namespace quillomar::client

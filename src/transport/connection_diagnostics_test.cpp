#include "transport/connection_diagnostics.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <nlohmann/json.hpp>

#include "base/testing/environment.h"
#include "base/testing/temporary_folder.h"

namespace quillomar::transport {
namespace {

using Json = nlohmann::ordered_json;

TEST(ConnectionDiagnostics, KeepsTheLast256EventsAndSanitizesThem) {
    for (int i = 0; i < 300; ++i) diagnostic_event("[09]", "event_" + std::to_string(i));
    diagnostic_event("[99] and a long tail", "a,b\"c\\d",
                     {{"näme", std::string(300, 'x')}, {"path", "a+b\n[x]=1%"}});
    const Json events = Json::parse(connection_diagnostics_snapshot_json());
    ASSERT_EQ(events.size(), 256u);
    EXPECT_EQ(events[0].at("event"), "event_45");
    Json last = events[255];
    EXPECT_GT(last.at("timestamp_us"), 0);
    last.erase("timestamp_us");
    const Json expected = {{"step", "[99] and a long "},
                           {"event", "a_b_c_d"},
                           {"fields",
                            {{{"name", "n_me"}, {"value", std::string(256, 'x')}},
                             {{"name", "path"}, {"value", "a_b_[x]=1%"}}}}};
    EXPECT_EQ(last.dump(), expected.dump());
}

TEST(ConnectionDiagnostics, WritesAFileOnlyIfEnabledAndNeverThroughALink) {
    const testing::TemporaryFolder folder;
    const std::filesystem::path file = folder / "quillomar-connect-diag.jsonl";
    testing::ScopedEnvironment environment;
    environment.set("QUILLOMAR_CONNECT_DIAG_DIR", folder.path());

    maybe_dump_connect_diagnostics("success");
    EXPECT_FALSE(std::filesystem::exists(file));

    std::ofstream(folder / "quillomar-connect-debug").close();
    maybe_dump_connect_diagnostics("success");
    maybe_dump_connect_diagnostics("failed");
    // Any user who can write to the folder can request this file, but must not be able to read it.
    EXPECT_EQ(std::filesystem::status(file).permissions(), std::filesystem::perms(0600));
    std::ifstream lines(file);
    for (const char* outcome : {"success", "failed"}) {
        std::string line;
        ASSERT_TRUE(std::getline(lines, line));
        EXPECT_EQ(Json::parse(line).at("outcome"), outcome);
        EXPECT_TRUE(Json::parse(line).at("ring").is_array());
    }

    const std::filesystem::path victim = folder / "victim";
    std::ofstream(victim).close();
    std::filesystem::remove(file);
    std::filesystem::create_symlink(victim, file);
    maybe_dump_connect_diagnostics("success");
    EXPECT_EQ(std::filesystem::file_size(victim), 0u);
}

}  // namespace
}  // namespace quillomar::transport

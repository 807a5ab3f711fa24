#include "pop/server/settings.h"

#include <gtest/gtest.h>

#include "base/testing/environment.h"

namespace quillomar::pop {
namespace {

const std::string kKey(64, 'a');

class SettingsTest : public ::testing::Test {
 protected:
    SettingsTest() {
        environment_.set("QUILLOMAR_POP_WIRE_MODE", "legacy");
        environment_.set("QUILLOMAR_POP_ECHO_SECRET_HEX", kKey);
    }
    /// Returns the error in the settings, or an empty string.
    std::string error(std::vector<std::string> arguments = {}) const {
        const auto settings = ServeSettings::read(ServeArguments::parse(arguments));
        return settings ? "" : settings.error();
    }

    testing::ScopedEnvironment environment_;
};

TEST_F(SettingsTest, ReadsArgumentsInOrderAndSkipsUnknownOnes) {
    const auto parse = [](std::vector<std::string> arguments) { return ServeArguments::parse(arguments); };
    EXPECT_EQ(parse({}).bind, "0.0.0.0:21234");
    EXPECT_EQ(parse({"--region"}).region, "UNSET");
    EXPECT_EQ(parse({"1.1.1.1:1", "--new", "2.2.2.2:2"}).bind, "2.2.2.2:2");
    EXPECT_EQ(parse({"--advertise-relay", "a", "--advertise-relay"}).advertise_relay, std::nullopt);
    EXPECT_EQ(parse({"--federation-peer", "a", "--federation-peer", "b"}).federation_peers.size(), 2u);
}

TEST_F(SettingsTest, SecuritySettingsHaveNoDefaults) {
    struct Case {
        std::string variable;
        std::optional<std::string> value;
        std::string error;
    };
    const std::string wire = "QUILLOMAR_POP_WIRE_MODE", echo = "QUILLOMAR_POP_ECHO_SECRET_HEX";
    for (const Case& c : {
             Case{wire, std::nullopt,
                  wire + " must be set explicitly to 'legacy' or 'v4-strict' (fail-closed: no default)"},
             {wire, "Legacy", wire + " must be 'legacy' or 'v4-strict' (got 'Legacy')"},
             {wire, "\xff", wire + " must be valid unicode"},
             {wire, "v4-strict",
              "pop_wire_mode=v4-strict requires the V4 trust-reader config (QUILLOMAR_POP_TRUST_READER_URL + "
              "cert/key/ca), but none is set"},
             {"QUILLOMAR_POP_STRICT_MODE", "true", "QUILLOMAR_POP_STRICT_MODE must be 1 or 0"},
             {"QUILLOMAR_POP_STRICT_MODE", "", ""},
             {echo, std::nullopt,
              "serve requires " + echo + "=<64 hex chars> for POP observed_addr echo signing"},
             {echo, kKey.substr(1), "hex length must be even"},
             {echo, kKey.substr(2), echo + " must decode to 32 bytes, got 31"},
             {echo, "zz", "bad hex digit"},
             {"QUILLOMAR_POP_RENDEZVOUS_COOKIE_KEY_HEX", "aa",
              "QUILLOMAR_POP_RENDEZVOUS_COOKIE_KEY_HEX must decode to 32 bytes, got 1"},
             {"QUILLOMAR_ENABLE_TCP_RELAY", "YES",
              "QUILLOMAR_ENABLE_TCP_RELAY=1 requires QUILLOMAR_POP_ADVERTISE_RELAY_TCP=ADDR"},
             {"QUILLOMAR_ENABLE_TCP_RELAY", "2", ""},
             {"QUILLOMAR_POP_ADVERTISE_RELAY_TCP", "192.0.2.1:1",
              "QUILLOMAR_POP_ADVERTISE_RELAY_TCP is set but QUILLOMAR_ENABLE_TCP_RELAY=1 is required to "
              "advertise "
              "TCP relay"},
             {"QUILLOMAR_POP_PROBE_BIND", "here",
              "bad QUILLOMAR_POP_PROBE_BIND addr here: invalid socket address syntax"},
             {"QUILLOMAR_POP_HOST_LIMIT", "0", "QUILLOMAR_POP_HOST_LIMIT must be a positive integer"},
         }) {
        testing::ScopedEnvironment changed;
        changed.set(c.variable, c.value);
        EXPECT_EQ(error(), c.error) << c.variable;
    }
}

TEST_F(SettingsTest, RealRegionRequiresAFederation) {
    EXPECT_EQ(error({"--region", " dev "}), "");
    EXPECT_EQ(error({"--region", "SG", "--allow-non-federation"}), "");
    EXPECT_EQ(
        error({"--region", "SG"}),
        "serve region 'SG' requires at least one --federation-peer; pass --allow-non-federation only for "
        "local/test POPs");
    std::vector<std::string> arguments = {"--region", "SG", "--federation-peer", "HK"};
    EXPECT_EQ(error(arguments), "bad --federation-peer HK; expected REGION=ADDR");
    arguments.back() = "HK=8.8.8.8:1";
    EXPECT_EQ(error(arguments), "federation requires QUILLOMAR_POP_FEDERATION_SECRET_HEX=<64 hex chars>");
    environment_.set("QUILLOMAR_POP_FEDERATION_SECRET_HEX", kKey);
    EXPECT_EQ(error(arguments),
              "federation requires --advertise-relay ADDR or QUILLOMAR_POP_ADVERTISE_RELAY=ADDR");
    environment_.set("QUILLOMAR_POP_ADVERTISE_RELAY", "10.0.0.1:1");
    EXPECT_EQ(error(arguments), "federation advertised relay must be publicly routable, got 10.0.0.1:1");
    environment_.set("QUILLOMAR_POP_ADVERTISE_RELAY", "8.8.4.4:1");
    EXPECT_EQ(error(arguments), "");
}

TEST_F(SettingsTest, ProbePortIsTheNextPort) {
    const auto probe = [](const std::string& bind) {
        const auto settings = ServeSettings::read(ServeArguments::parse(std::vector{bind}));
        return settings ? settings->probe_bind.text() : settings.error();
    };
    EXPECT_EQ(probe("[::]:21230"), "[::]:21231");
    EXPECT_EQ(probe("[::]:65535"), "cannot derive probe port from 65535");
    EXPECT_EQ(probe("nowhere"), "bad bind addr: invalid socket address syntax");
}

TEST_F(SettingsTest, ReportingNeedsAUrlANameAndAToken) {
    EXPECT_FALSE(read_api_reporting());
    environment_.set("QUILLOMAR_POP_API_REPORT_URL", "http://api.example//");
    environment_.set("QUILLOMAR_POP_ID", "sg1");
    environment_.set("QUILLOMAR_POP_AGENT_TOKEN", "token");
    EXPECT_FALSE(read_api_reporting()) << "unencrypted HTTP is rejected";
    environment_.set("QUILLOMAR_POP_API_REPORT_ALLOW_HTTP", "1");
    ASSERT_TRUE(read_api_reporting());
    EXPECT_EQ(read_api_reporting()->url, "http://api.example");
}

}  // namespace
}  // namespace quillomar::pop

#include <gmock/gmock.h>

#include "account_service.h"
#include "base/files.h"
#include "base/testing/environment.h"
#include "base/testing/temporary_folder.h"
#include "program.h"
#include "scoped_network_namespace.h"
#include "transport/identity.h"

namespace quillomar::e2e {
namespace {

using ::testing::HasSubstr;

TEST(RelayCalls, FindTheNearestRelayAndItsHost) {
    const ScopedNetworkNamespace network({"192.88.99.1", "192.88.99.2", "192.88.99.3", "192.88.99.100"});
    testing::TemporaryFolder home;
    testing::ScopedEnvironment environment;
    environment.set("HOME", home.path());
    Program library({BRIDGE_PROGRAM});
    const auto ask = [&](const std::string& call) {
        library.send_line(call);
        auto line = library.next_line(30s);
        while (line && line->starts_with("    [")) line = library.next_line();  // skips log lines
        return line.value_or("no answer");
    };
    EXPECT_EQ(ask("quillomar_get_active_pop"), R"("探测中…")");
    EXPECT_THAT(ask("quillomar_probe_active_pop"), HasSubstr(R"("code":"pop_selector")"));
    EXPECT_EQ(ask("quillomar_get_active_pop"), R"("未连接")");

    const std::string address = "192.88.99.2:21230";
    environment.set("QUILLOMAR_POP_WIRE_MODE", "legacy");
    environment.set("QUILLOMAR_POP_RENDEZVOUS_COOKIE_KEY_HEX", std::string(64, '7'));
    environment.set("QUILLOMAR_POP_ECHO_SECRET_HEX",
                    base::read_text_file(std::string(RELAY_KEYS) + "/HK.key", 64).value());
    Program relay({RELAY_PROGRAM, "serve", address, "--region", "HK", "--advertise-relay", address,
                   "--allow-non-federation"});
    ASSERT_TRUE(relay.line_with("NAT probe listening"));
    EXPECT_EQ(ask("quillomar_probe_active_pop"), "{}");
    EXPECT_THAT(ask("quillomar_get_pop_probe_status"),
                HasSubstr(R"("state":"Ready","display_text":"POP-HK","failed":false,"probe_finished":true)"));

    // Connecting sends a request to the same relay, which doesn't know this host.
    EXPECT_THAT(ask("key = trust_controller_key_session"), "0");
    ask(R"(me = client_identity_load_or_create {"path":")" + (home / "device.key").string() + "\"}");
    std::string host_id(32, 'a');
    const auto connect = [&](const std::string& more) {
        return ask(R"(it = connect_v2 {"controller_key_session":"$key","params":{"identity":"$me.identity",)"
                   R"("host_id":")" +
                   host_id + R"(","timeout_ms":10000)" + more + "}}");
    };
    EXPECT_THAT(connect(""), HasSubstr(R"("code":"rendezvous")"));
    EXPECT_THAT(connect(R"(,"pop_override":"192.88.99.2:21230")"), HasSubstr(R"("code":"rendezvous")"));
    EXPECT_THAT(connect(R"(,"pop_override":"192.88.99.9:21230")"), HasSubstr(R"("code":"invalid_params")"));

    const auto host_key = transport::DeviceIdentity::load_or_generate(home / ".quillomar/host.key").value();
    host_id = host_key.device_id;
    testing::AccountService account;
    account.add_user("owner@example.com", "correct horse");
    for (const auto& [name, value] : account.add_host("owner@example.com", host_key.public_key))
        environment.set(name, value);
    account.trust("owner@example.com", {transport::DeviceIdentity::load(home / "device.key")->public_key});
    Program host({HOST_PROGRAM, "run", "192.88.99.100:21230", "--backend=mock"});
    ASSERT_TRUE(host.line_with("relay_live=true", 20s)) << host.transcript();
    EXPECT_EQ(connect(""), R"({"session":{"id":1}})") << host.transcript();
    EXPECT_EQ(ask(R"(session_pop_info {"session_id":"$it.session.id"})"), R"("POP-HK")");
    EXPECT_EQ(ask(R"(session_disconnect {"session_id":"$it.session.id"})"), "{}");
}

}  // namespace
}  // namespace quillomar::e2e

#include <gmock/gmock.h>

#include "account_service.h"
#include "base/files.h"
#include "base/testing/environment.h"
#include "base/testing/eventually.h"
#include "base/testing/temporary_folder.h"
#include "pop/admission/testing/trust_reader_service.h"
#include "program.h"
#include "scoped_network_namespace.h"
#include "transport/identity.h"
#include "transport/relay_directory.h"

namespace quillomar::e2e {
namespace {

using ::testing::HasSubstr;

/// A host with its account, and the relays that it uses.
class RelayTest : public ::testing::Test {
 protected:
    RelayTest() {
        environment_.set("HOME", home_.path());
        account_.add_user("owner@example.com", "correct horse");
        for (const auto& [name, value] : account_.add_host("owner@example.com", host_.public_key))
            environment_.set(name, value);
        account_.trust("owner@example.com", {host_.public_key});  // any trusted controller
        environment_.set("QUILLOMAR_POP_WIRE_MODE", "legacy");
        environment_.set("QUILLOMAR_POP_RENDEZVOUS_COOKIE_KEY_HEX", std::string(64, '7'));
        environment_.set("QUILLOMAR_ENABLE_TCP_RELAY", "1");
    }

    static std::string address_of(const std::string& region) {
        return transport::builtin_directory().find_region(region)->udp_addr_literal;
    }
    std::unique_ptr<Program> start_relay(const std::string& region) {
        const std::string address = address_of(region);
        const auto key = base::read_text_file(std::string(RELAY_KEYS) + "/" + region + ".key", 64).value();
        environment_.set("QUILLOMAR_POP_ECHO_SECRET_HEX", key);
        environment_.set("QUILLOMAR_POP_ADVERTISE_RELAY_TCP", address);
        auto relay = std::make_unique<Program>(
            std::vector<std::string>{RELAY_PROGRAM, "serve", address, "--region", region, "--advertise-relay",
                                     address, "--allow-non-federation"});
        EXPECT_TRUE(relay->line_with("NAT probe listening"));
        return relay;
    }
    static std::unique_ptr<Program> start_host() {
        return std::make_unique<Program>(
            std::vector<std::string>{HOST_PROGRAM, "run", "192.88.99.100:21230", "--backend=mock"});
    }

    const ScopedNetworkNamespace network_{{"192.88.99.1", "192.88.99.2", "192.88.99.3", "192.88.99.100"}};
    testing::ScopedEnvironment environment_;
    testing::TemporaryFolder home_;
    const transport::DeviceIdentity host_ =
        transport::DeviceIdentity::load_or_generate(home_ / ".quillomar/host.key").value();
    testing::AccountService account_;
};

::testing::AssertionResult logs(const Program& program, const std::string& text) {
    return testing::eventually(text, [&] { return program.transcript().contains(text); });
}

TEST_F(RelayTest, HostRegistersWithItsRelays) {
    const auto singapore = start_relay("SG"), hong_kong = start_relay("HK");
    const auto host = start_host();
    EXPECT_TRUE(logs(*singapore, "v5 rendezvous cid="));
    EXPECT_TRUE(logs(*hong_kong, "v5 rendezvous cid="));
    for (const char* text : {"→ SG 192.88.99.1:21230 live_addr=192.88.99.100:21230",
                             "[register] hk: admission material ACK", "[trust-sync] applied newer snapshot"})
        EXPECT_TRUE(logs(*host, text)) << host->transcript();
}

TEST_F(RelayTest, HostIsPublishedIfItsAccountVouchesForIt) {
    testing::TrustReaderService reader{testing::KeyHolder(testing::AccountService::kSigner)};
    reader.configure(environment_);
    environment_.set("QUILLOMAR_POP_WIRE_MODE", "v4-strict");
    const auto relay = start_relay("SG");
    const auto host = start_host();
    EXPECT_TRUE(relay->line_with("v5 relay authorize cid=")) << relay->transcript() << host->transcript();
}

}  // namespace
}  // namespace quillomar::e2e

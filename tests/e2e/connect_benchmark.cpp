#include "connect_benchmark.h"

#include <fmt/format.h>

#include <fstream>
#include <memory>
#include <nlohmann/json.hpp>

#include "account_service.h"
#include "base/files.h"
#include "base/hex.h"
#include "base/testing/environment.h"
#include "base/testing/eventually.h"
#include "base/testing/temporary_folder.h"
#include "canonical/testing/account.h"
#include "delayed_link.h"
#include "pop/admission/testing/trust_reader_service.h"
#include "program.h"
#include "simulated_internet.h"
#include "transport/identity.h"
#include "transport/relay_directory.h"
#include "viewer.h"

namespace quillomar::e2e {
namespace {

constexpr int kClicks = 15;
constexpr Duration kPause = 300ms;  // the host ends its last session in this time
constexpr const char* kOwner = "owner@example.com";

/// Runs the programs of one build in separate networks: relays, a host, and a distant controller.
class Deployment {
 public:
    explicit Deployment(const std::filesystem::path& build) : build_(build) {
        std::vector<std::string> addresses = {"192.88.99.1/24"};
        for (const auto& relay : pops_)
            addresses.push_back(base::SocketAddress::parse(relay.udp_addr_literal)->ip.text() + "/32");
        internet_.attach(relays_, addresses);
        internet_.attach(desk_, {"192.88.99.100/24"});
        link_ = internet_.attach_far_away(home_, {"192.88.99.200/24"});
        for (const Network* network : {&relays_, &desk_, &home_}) add_route_to_relays(*network);

        {
            const Network::ScopedEntry visit(relays_);
            trust_reader_.emplace(testing::KeyHolder(testing::AccountService::kSigner));
        }
        for (const auto& relay : pops_) start_relay(relay);
        start_host();
        const Instant deadline = base::monotonic_now() + testing::kTimeout;
        while (click() == 0 && base::monotonic_now() < deadline) std::this_thread::sleep_for(500ms);
    }

    /// Returns the time until the desktop is shown in milliseconds, or 0 if that fails.
    double click() const {
        const Network::ScopedEntry visit(home_);
        testing::ScopedEnvironment environment;
        environment.set("HOME", folder_.path());
        Program controller({build_ / "quillomar-controller", host_key_.device_id,
                            "--key=" + base::to_hex(Bytes(32, kController))});
        if (!controller.line_with("ok")) return 0;
        controller.finish();
        const std::string output = controller.transcript();
        const auto figures = nlohmann::json::parse(output.substr(output.rfind("\n{") + 1), nullptr, false);
        return figures.is_object() ? figures.value("first_picture_ms", 0.0) : 0;
    }

    DelayedLink& link() const { return *link_; }
    void block_one_relay() const {
        relays_.nft("table ip silence { chain in { type filter hook input priority 0; ip daddr " +
                    base::SocketAddress::parse(pops_.back().udp_addr_literal)->ip.text() + " drop; }; }");
    }
    void block_direct_path() const {
        desk_.nft(
            "table ip silence { chain in { type filter hook input priority 0; "
            "ip saddr 192.88.99.200 drop; }; }");
    }
    void remove_obstacles() const {
        for (const Network* network : {&relays_, &desk_})
            network->nft("table ip silence {}; delete table ip silence");
    }

 private:
    static constexpr std::uint8_t kController = 1;

    /// A build without a deployment has its relays on loopback addresses. Here, these belong to another
    /// computer.
    static void add_route_to_relays(const Network& network) {
        const Network::ScopedEntry visit(network);
        std::ofstream("/proc/sys/net/ipv4/conf/all/route_localnet") << 1;
        network.ip("route delete local 127.0.0.0/8 dev lo table local");
        network.ip("route add 127.0.1.0/24 dev wan");
    }

    void start_relay(const protocol::PopEndpoint& relay) {
        const std::string& address = relay.udp_addr_literal;
        testing::ScopedEnvironment environment;
        environment.set("QUILLOMAR_POP_ECHO_SECRET_HEX",
                        base::read_text_file(build_ / "relays" / (relay.region + ".key"), 64).value());
        trust_reader_->configure(environment);
        environment.set("QUILLOMAR_POP_WIRE_MODE", "v4-strict");
        environment.set("QUILLOMAR_POP_RENDEZVOUS_COOKIE_KEY_HEX", std::string(64, '7'));
        environment.set("QUILLOMAR_ENABLE_TCP_RELAY", "1");
        environment.set("QUILLOMAR_POP_ADVERTISE_RELAY_TCP", address);
        const Network::ScopedEntry visit(relays_);
        programs_.push_back(std::make_unique<Program>(
            std::vector<std::string>{build_ / "quillomar-pop-server", "serve", address, "--region",
                                     relay.region, "--advertise-relay", address, "--allow-non-federation"}));
    }

    void start_host() {
        const Network::ScopedEntry visit(desk_);
        host_key_ = transport::DeviceIdentity::load_or_generate(folder_ / ".quillomar/host.key").value();
        account_.emplace();
        account_->add_user(kOwner, "correct horse");
        testing::ScopedEnvironment environment;
        environment.set("HOME", folder_.path());
        for (const auto& [name, value] : account_->add_host(kOwner, host_key_.public_key))
            environment.set(name, value);
        environment.unset("QUILLOMAR_HOST_TRUST_BINDING_MODE");
        // Makes the host receive the controller's key soon.
        environment.set("QUILLOMAR_TRUST_SYNC_INTERVAL_MS", "1000");
        account_->trust(kOwner, {testing::KeyHolder(kController).key});
        host_.emplace(
            std::vector<std::string>{build_ / "quillomar-host", "run", "192.88.99.100:21230", "--real"});
    }

    const std::filesystem::path build_;
    const std::vector<protocol::PopEndpoint> pops_ = transport::enabled_pops(transport::builtin_directory());
    const testing::TemporaryFolder folder_;
    const SimulatedInternet internet_;
    const Network relays_, desk_, home_;
    std::unique_ptr<DelayedLink> link_;
    transport::DeviceIdentity host_key_;
    std::optional<testing::TrustReaderService> trust_reader_;
    std::optional<testing::AccountService> account_;
    std::vector<std::unique_ptr<Program>> programs_;
    std::optional<Program> host_;
};

struct Situation {
    const char* name;
    DelayedLink::LinkProperties properties;
    void (Deployment::*obstacle)() const = nullptr;
};
const Situation kSituations[] = {
    {"same machine", {}},
    {"20 ms round trip", {.one_way = 10ms}},
    {"100 ms round trip", {.one_way = 50ms}},
    {"100 ms, 2 % loss", {.one_way = 50ms, .loss = 0.02}},
    {"100 ms, one relay down", {.one_way = 50ms}, &Deployment::block_one_relay},
    {"100 ms, no direct path", {.one_way = 50ms}, &Deployment::block_direct_path},
    {"1.2 Mbit/s, 20 ms", {.one_way = 10ms, .kbps = 1200}},
};

}  // namespace

void print_connect_times(const std::vector<std::filesystem::path>& builds) {
    const auto print_row = [](std::string_view name, const std::vector<std::string>& cells) {
        fmt::print("{:26}", name);
        for (const auto& cell : cells) fmt::print("{:>20}", cell);
        fmt::print("\n");
        std::fflush(stdout);
    };
    std::vector<std::unique_ptr<Deployment>> deployments;
    std::vector<std::string> names;
    for (const auto& build : builds) {
        deployments.push_back(std::make_unique<Deployment>(build));
        names.push_back(fmt::format("build {}", builds.size() == 1 ? "" : std::to_string(names.size() + 1)));
        fmt::print("{}: {}\n", names.back(), build.string());
    }
    print_row("ms to the first frame", names);
    for (const Situation& situation : kSituations) {
        std::vector<std::vector<double>> waits(builds.size());
        for (const auto& deployment : deployments) {
            deployment->link().set_properties(situation.properties);
            if (situation.obstacle) (*deployment.*situation.obstacle)();
        }
        for (int i = 0; i < kClicks; ++i) {
            for (std::size_t k = 0; k < builds.size(); ++k) {
                std::this_thread::sleep_for(kPause);
                waits[k].push_back(deployments[k]->click());
            }
        }
        for (const auto& deployment : deployments) deployment->remove_obstacles();
        std::vector<std::string> cells;
        for (const auto& wait : waits) {
            const Spread spread = spread_of(wait);
            cells.push_back(fmt::format("{:.0f} (95 %: {:.0f})", spread.median, spread.percentile_95));
        }
        print_row(situation.name, cells);
    }
}

}  // namespace quillomar::e2e

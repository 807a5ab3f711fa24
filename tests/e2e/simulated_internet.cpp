/*
 * Builds a small internet out of Linux network namespaces, joined by pairs of virtual Ethernet
 * links. A bridge in the exchange's namespace connects the servers and the routers of homes, and
 * each router translates addresses for the computer behind it. Setup is done by the "ip" and "nft"
 * programs, run while the calling thread is inside the namespace concerned. A command that fails
 * ends the process.
 */
#include "simulated_internet.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sched.h>
#include <unistd.h>

#include <fstream>

#include "base/child_process.h"
#include "base/end_process.h"
#include "base/strings.h"
#include "delayed_link.h"

namespace quillomar::e2e {
namespace {

// Namespaces belong to threads, so /proc/self, which describes the main thread, could name the
// wrong one. The open descriptor also keeps the namespace alive.
base::FileDescriptor current_network() {
    return base::FileDescriptor(::open("/proc/thread-self/ns/net", O_RDONLY | O_CLOEXEC));
}

void run(const std::vector<std::string>& command) {
    auto program = base::ChildProcess::start(command);
    if (!program || program->wait().code() != 0) base::end_process(base::debug(command) + " has failed");
}

}  // namespace

// Tries it out: creates a namespace and leaves it at once, which also discards it. If creation
// fails, the thread has not moved.
bool Network::available() {
    const auto before = current_network();
    if (::unshare(CLONE_NEWNET) != 0) return false;
    return ::setns(before.get(), CLONE_NEWNET) == 0;
}

Network::Network() {
    const auto before = current_network();
    if (::unshare(CLONE_NEWNET) != 0) base::end_process("a network of one's own takes root");
    network_ = current_network();
    // This setting is separate for each namespace and applies to the one the writing thread is in,
    // so it must be written before going back.
    std::ofstream("/proc/sys/net/ipv4/ip_forward") << 1;
    if (::setns(before.get(), CLONE_NEWNET) != 0) base::end_process("leaving the new network has failed");
    ip("link set lo up");
}

Network::ScopedEntry::ScopedEntry(const Network& network) : home_(current_network()) {
    if (::setns(network.network_.get(), CLONE_NEWNET) != 0)
        base::end_process("entering the network has failed");
}

Network::ScopedEntry::~ScopedEntry() {
    if (::setns(home_.get(), CLONE_NEWNET) != 0) base::end_process("leaving the network has failed");
}

// Splits at whitespace without regard to quotes, so no single argument can contain a space. The
// program inherits the namespace that the thread has entered.
void Network::ip(const std::string& arguments) const {
    const ScopedEntry visit(*this);
    std::vector<std::string> command = {"ip"};
    for (const auto word : base::split_whitespace(arguments)) command.emplace_back(word);
    run(command);
}

void Network::nft(const std::string& rules) const {
    const ScopedEntry visit(*this);
    run({"nft", rules});
}

void Network::connect(const std::string& link, const Network& other, const std::string& other_link) const {
    // The other namespace has no name, so "ip" finds it through this process's open descriptor. It
    // needs the process number, because /proc/self would mean "ip" itself.
    ip(fmt::format("link add {} type veth peer name {} netns /proc/{}/fd/{}", link, other_link, ::getpid(),
                   other.network_.get()));
    ip(fmt::format("link set {} up", link));
    other.ip(fmt::format("link set {} up", other_link));
}

SimulatedInternet::SimulatedInternet() {
    exchange_.ip("link add exchange type bridge");
    exchange_.ip("link set exchange up");
}

void SimulatedInternet::plug_in(const Network& network) const {
    // Names must differ within the exchange, whereas "wan" can repeat because each network has its
    // own.
    const std::string link = next_link();
    network.connect("wan", exchange_, link);
    exchange_.ip(fmt::format("link set {} master exchange", link));
}

void SimulatedInternet::attach(const Network& server, const std::vector<std::string>& addresses) const {
    plug_in(server);
    for (const auto& address : addresses) server.ip(fmt::format("address add {} dev wan", address));
}

std::unique_ptr<DelayedLink> SimulatedInternet::attach_far_away(
    const Network& server, const std::vector<std::string>& addresses) const {
    const std::string link = next_link();
    auto delayed = std::make_unique<DelayedLink>(server, "wan", exchange_, link);
    exchange_.ip(fmt::format("link set {} master exchange", link));
    for (const auto& address : addresses) server.ip(fmt::format("address add {} dev wan", address));
    return delayed;
}

SimulatedInternet::Home::Home(const SimulatedInternet& internet, int number, Nat nat) : number_(number) {
    internet.plug_in(router_);
    router_.ip(fmt::format("address add {}/24 dev wan", public_address()));
    plug_in(computer_);

    // Like real routers, drop unsolicited packets without tracking them. A tracked connection would occupy
    // the port that the computer's own datagrams need.
    router_.nft(
        fmt::format("table ip home {{\n"
                    "chain out {{ type nat hook postrouting priority srcnat; oifname wan masquerade {}; }}\n"
                    "chain own {{ type filter hook input priority filter; iifname wan ct state new drop; }}\n"
                    "chain blocked {{ type filter hook forward priority filter; }}\n}}",
                    nat == Nat::PortPerDestination ? "random" : ""));
}

void SimulatedInternet::Home::plug_in(const Network& computer) const {
    router_.connect("lan", computer, "lan");
    router_.ip(fmt::format("address add 192.168.{}.1/24 dev lan", number_));
    computer.ip(fmt::format("address add 192.168.{}.2/24 dev lan", number_));
    computer.ip(fmt::format("route add default via 192.168.{}.1", number_));
}

// Deleting one end of a link removes its peer, so both computers lose "lan" with its address and
// route, and the name is free for plug_in(). Afterwards this home's computer() still returns its
// own computer, now unconnected; the moved one remains other.computer().
void SimulatedInternet::Home::take_computer_from(const Home& other) const {
    router_.ip("link delete lan");
    other.computer_.ip("link delete lan");
    plug_in(other.computer_);
}

void SimulatedInternet::Home::block(const std::string& traffic) const {
    router_.nft("add rule ip home blocked " + traffic + " drop");
}

}  // namespace quillomar::e2e

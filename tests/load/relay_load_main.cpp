#include <fmt/format.h>

#include <unistd.h>

#include <cstdlib>
#include <fstream>

#include "base/strings.h"
#include "program.h"
#include "relay_hosts.h"
#include "tcp_flow.h"
#include "turn_client.h"

/// Measures the throughput of a relay over UDP, compared to a minimal loop that receives and sends datagrams
/// in batches. See tools/bench-relay.
namespace quillomar::load {
namespace {

constexpr std::size_t kTcpSessions = 16;

constexpr std::array kPatterns = {Pattern{"16 sessions, bursts of 32", 16, 32, 0},
                                  Pattern{"256 sessions", 256, 1, 0},
                                  Pattern{"256 sessions, 50,000/s", 256, 1, 50'000}};

/// Returns the processor time that one thread has used.
Duration thread_time(pid_t process, pid_t thread) {
    std::ifstream file(fmt::format("/proc/{}/task/{}/schedstat", process, thread));
    std::uint64_t nanoseconds = 0;
    file >> nanoseconds;
    return Duration(nanoseconds);
}

std::uint64_t resident_kib(pid_t process) {
    std::ifstream file(fmt::format("/proc/{}/status", process));
    for (std::string word; file >> word;) {
        if (word == "VmRSS:") break;
    }
    std::uint64_t kib = 0;
    file >> kib;
    return kib;
}

void print(std::string_view name, const Throughput& throughput) {
    fmt::print("{:<52}{:>12.0f}{:>22.0f}\n", name, throughput.per_second, throughput.per_processor_second);
    std::fflush(stdout);
}

std::shared_ptr<base::UdpSocket> loopback_socket(std::uint8_t network = 0) {
    auto socket = base::UdpSocket::bind({base::IpAddress::v4(127, 0, network, 1)}).value();
    (void)socket.set_receive_buffer(8 * 1024 * 1024);
    return std::make_shared<base::UdpSocket>(std::move(socket));
}

/// Forwards the datagrams to the targets in rotation.
void pass_on(const base::UdpSocket& socket, const std::vector<base::SocketAddress>& targets,
             std::size_t burst_size, const std::stop_token& stop) {
    base::DatagramBatch received(64);
    base::OutgoingBatch outgoing(64);
    for (std::size_t next = 0; !stop.stop_requested();) {
        (void)socket.try_receive(received);
        if (received.size() == 0) (void)base::wait_for_input({socket.fd()}, std::nullopt, stop);
        for (std::size_t i = 0; i < received.size(); ++i, ++next) {
            outgoing.add(received.bytes(i), targets[next / burst_size % targets.size()]);
        }
        socket.send(outgoing, [](const auto&, const auto&) {});
    }
}

void measure_bare_loop(const Pattern& pattern) {
    const auto server = loopback_socket();
    Flow flow{pattern};
    std::vector<base::SocketAddress> targets;
    for (std::size_t i = 0; i < pattern.sessions; ++i) {
        flow.lanes.push_back({loopback_socket(), *server->local_address(), Bytes(kDatagramSize)});
        flow.ends.push_back(loopback_socket());
        targets.push_back(*flow.ends.back()->local_address());
    }
    std::atomic<pid_t> thread = 0;
    const auto loop = base::Thread::start("bare loop", [&](const std::stop_token& stop) {
        thread = ::gettid();
        pass_on(*server, targets, pattern.burst_size, stop);
    });
    print(fmt::format("minimal loop, {}", pattern.name),
          measure(flow, [&] { return thread_time(::getpid(), thread); }));
}

void measure_tcp(std::string_view name, const std::vector<TcpPair>& pairs, pid_t process) {
    Throughput throughput = measure(pairs, [&] { return e2e::processor_time(process); });
    throughput.per_second /= protocol::Frame::kMaxLen;
    throughput.per_processor_second /= protocol::Frame::kMaxLen;
    print(name, throughput);
}

/// Returns an address with a port that is currently free.
base::SocketAddress free_tcp_address() {
    return *base::TcpListener::bind({base::IpAddress::v4(127, 0, 0, 1)}).value().local_address();
}

void measure_relay() {
    const base::SocketAddress tcp_address = free_tcp_address();
    ::setenv("QUILLOMAR_ENABLE_TCP_RELAY", "1", 1);
    ::setenv("QUILLOMAR_POP_ADVERTISE_RELAY_TCP", tcp_address.text().c_str(), 1);
    ::setenv("QUILLOMAR_POP_WIRE_MODE", "legacy", 1);
    ::setenv("QUILLOMAR_POP_ECHO_SECRET_HEX", std::string(64, '1').c_str(), 1);
    ::setenv("QUILLOMAR_POP_HOST_LIMIT", "100000", 1);
    e2e::Program relay(
        {RELAY_PROGRAM, "serve", "127.0.0.1:0", "--region", kRegion, "--advertise-relay", "127.0.0.1:1"});
    const auto line = relay.line_with("server listening on ");
    const auto address = base::SocketAddress::parse(e2e::value_after("listening on ", line.value_or("")));
    if (!address) {
        fmt::print(stderr, "the relay did not start:\n{}", relay.transcript());
        return;
    }
    // The main thread serves the sessions.
    const auto thread = [&] { return thread_time(relay.id(), relay.id()); };
    const auto measure_udp = [&](std::string_view name, const RelayHosts& hosts, const Pattern& pattern) {
        print(fmt::format("{}, {}", name, pattern.name), measure(hosts.connect(pattern), thread));
    };
    measure_tcp("relay, over TCP", connect_through_relay(*address, tcp_address, kTcpSessions), relay.id());
    RelayHosts hosts(*address);
    for (const std::size_t count : {256, 10'000, 100'000}) {
        const Duration took = hosts.grow_to(count);
        fmt::print("{} hosts; registering the new ones took {:.1f} s; {} MiB of memory\n", count,
                   std::chrono::duration<double>(took).count(), resident_kib(relay.id()) / 1024);
        for (const Pattern& pattern : kPatterns) measure_udp("relay", hosts, pattern);
    }
    const auto forger = flood_with_forgeries(*address);
    measure_udp("relay under attack", hosts, kPatterns.front());
}

void measure_turn(const base::SocketAddress& server, pid_t process, const Pattern& pattern) {
    // Use a new network for each measurement, because the server remembers addresses.
    static std::uint8_t network = 0;
    ++network;
    Flow flow{pattern};
    for (std::size_t i = 0; i < pattern.sessions; ++i) {
        const auto client = loopback_socket(network), peer = loopback_socket();
        const auto datagram = open_turn_channel(*client, server, *peer->local_address(), kDatagramSize);
        if (!datagram) return fmt::print(stderr, "{}\n", datagram.error());
        flow.lanes.push_back({client, server, *datagram});
        flow.ends.push_back(peer);
    }
    print(fmt::format("TURN server, {}", pattern.name),
          measure(flow, [&] { return e2e::processor_time(process); }));
}

int run(const std::vector<std::string>& arguments) {
    const auto address = [&](std::size_t i) {
        return base::SocketAddress::parse(i < arguments.size() ? arguments[i] : "");
    };
    const auto process = arguments.empty() ? std::nullopt : base::parse_u64(arguments.back());
    const bool turn = arguments.size() == 3 && arguments[0] == "turn" && address(1) && process;
    const bool proxy =
        arguments.size() == 4 && arguments[0] == "proxy" && address(1) && address(2) && process;
    if (!arguments.empty() && !turn && !proxy) {
        fmt::print(stderr, "usage: quillomar-relay-load [turn ADDRESS PID | proxy ADDRESS BACKEND PID]\n");
        return 2;
    }
    fmt::print("{:<52}{:>12}{:>22}\n", "", "frames/s", "per processor second");
    if (turn) {
        for (const Pattern& pattern : kPatterns) {
            measure_turn(*address(1), static_cast<pid_t>(*process), pattern);
        }
    } else if (proxy) {
        measure_tcp("TCP proxy", connect_through_proxy(*address(1), *address(2), kTcpSessions),
                    static_cast<pid_t>(*process));
    } else {
        for (const Pattern& pattern : kPatterns) measure_bare_loop(pattern);
        measure_relay();
    }
    return 0;
}

}  // namespace
}  // namespace quillomar::load

int main(int count, char** values) {
    return quillomar::load::run(std::vector<std::string>(values + 1, values + count));
}
